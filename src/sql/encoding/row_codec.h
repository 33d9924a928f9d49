#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "base/byte_order.h"
#include "sql/value/stored_tag.h"
#include "sql/value/take_bytes.h"
#include "sql/value/value.h"

namespace vorlane {

// How a table's row is stored beside its key: every column that is not in the primary key has a slot for
// good, and the row is a bitmap of the slots that are NULL and one cell for each of the others. A row written
// before a column was added simply has fewer slots. The bytes stand in docs/file-format.md.

inline constexpr size_t kMaxRowSlots = 32'767;
inline constexpr uint16_t kCompactRow = 0x8000;  // in the header, beside the number of slots

// How many bytes the payload of a cell has, by StoredTag; 0 where that depends on the value.
inline constexpr uint8_t kFixedPayloadSizes[256] = {0, 0, 0, 1, 8, 8, 8, 4, 8, 16};

constexpr size_t fixed_payload_size(StoredTag tag) noexcept {
  return kFixedPayloadSizes[static_cast<uint8_t>(tag)];
}
constexpr bool is_fixed_width(StoredTag tag) noexcept { return fixed_payload_size(tag) != 0; }

// One value in its stored form, where it lies.
struct RowCell {
  StoredTag tag;
  std::string_view payload;
  size_t next;  // where the cell behind it begins
};

// A stored row, looked at in place. Bytes that nobody wrote are an `InvalidValue`.
class StoredRow {
 public:
  explicit StoredRow(std::string_view bytes) : bytes_(bytes) {
    if (bytes.size() < 2) refuse_bytes("row data too short");
    const auto header = load_le<uint16_t>(bytes.data());
    slots_ = header & ~kCompactRow;
    compact_ = (header & kCompactRow) != 0;
    if (bytes.size() < first_cell()) refuse_bytes("truncated null bitmap");
  }

  size_t slots() const noexcept { return slots_; }
  // Whether cells of fixed size do without a length.
  bool compact() const noexcept { return compact_; }
  bool is_null(size_t slot) const noexcept { return (bytes_[2 + slot / 8] >> slot % 8 & 1) != 0; }

  // The cells of the slots that are not NULL follow one another from here.
  size_t first_cell() const noexcept { return 2 + (slots_ + 7) / 8; }
  RowCell cell_at(size_t offset) const {
    if (offset >= bytes_.size()) refuse_bytes("truncated column data");
    const auto tag = static_cast<StoredTag>(bytes_[offset++]);
    size_t size = compact_ ? fixed_payload_size(tag) : 0;
    if (size == 0) {
      if (bytes_.size() - offset < 4) refuse_bytes("truncated column data");
      size = load_le<uint32_t>(bytes_.data() + offset);
      offset += 4;
    }
    if (bytes_.size() - offset < size) refuse_bytes("truncated column value");
    return {tag, bytes_.substr(offset, size), offset + size};
  }

  // Where the cell that begins here has its end, which a beginning of the row need not have. SIZE_MAX: it
  // does not tell.
  size_t cell_end(size_t offset) const noexcept {
    if (offset >= bytes_.size()) return SIZE_MAX;
    const size_t fixed = compact_ ? fixed_payload_size(StoredTag(bytes_[offset])) : 0;
    if (fixed != 0) return offset + 1 + fixed;
    return bytes_.size() - offset < 5 ? SIZE_MAX : offset + 5 + load_le<uint32_t>(bytes_.data() + offset + 1);
  }

  // Whether the beginning of a row is long enough to be looked at.
  static bool has_bitmap(std::string_view beginning) noexcept {
    return beginning.size() >= 2 &&
           beginning.size() >= 2 + ((load_le<uint16_t>(beginning.data()) & ~kCompactRow) + size_t{7}) / 8;
  }
  // Whether it tells what stands in these slots, which ascend.
  static bool has_slots(std::string_view beginning, std::span<const uint32_t> slots);

 private:
  std::string_view bytes_;
  size_t slots_;
  bool compact_;
};

// The value of each slot; replaces what `row` held.
void encode_row(std::span<const Value> values, std::string& row);

// The same where the values stand elsewhere: `columns` has the position of each slot's value, kEmptySlot for
// a slot that is NULL.
inline constexpr uint32_t kEmptySlot = UINT32_MAX;
void encode_row(std::span<const Value> values, std::span<const uint32_t> columns, std::string& row);

Value decode_cell_value(StoredTag tag, std::string_view payload);

// How a value is written as the cell of a row.
size_t cell_payload_size(const Value& value) noexcept;
void append_cell(const Value& value, std::string& row);
void write_cell_payload(const Value& value, char* payload) noexcept;

}  // namespace vorlane
