#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "sql/value/stored_tag.h"
#include "sql/value/value.h"

namespace vorlane {

// How a table's row is stored beside its key: every column that is not in the primary key has a slot for
// good, and the row is a bitmap of the slots that are NULL and one cell for each of the others. A row written
// before a column was added simply has fewer slots. The bytes stand in docs/file-format.md.

inline constexpr size_t kMaxRowSlots = 32'767;
inline constexpr uint16_t kCompactRow = 0x8000;  // in the header, beside the number of slots

// One value in its stored form.
struct RowCell {
  StoredTag tag;
  std::string_view payload;
  size_t next;  // where the cell behind it begins
};

// A stored row, looked at in place. Bytes that nobody wrote are an `InvalidValue`.
class StoredRow {
 public:
  explicit StoredRow(std::string_view bytes);

  size_t slots() const noexcept { return slots_; }
  // Whether cells of fixed size do without a length.
  bool compact() const noexcept { return compact_; }
  bool is_null(size_t slot) const noexcept { return (bytes_[2 + slot / 8] >> slot % 8 & 1) != 0; }

  // The cells of the slots that are not NULL follow one another from here.
  size_t first_cell() const noexcept { return 2 + (slots_ + 7) / 8; }
  RowCell cell_at(size_t offset) const;

 private:
  std::string_view bytes_;
  size_t slots_;
  bool compact_;
};

// The value of each slot; replaces what `row` held.
void encode_row(std::span<const Value> values, std::string& row);

Value decode_cell_value(StoredTag tag, std::string_view payload);

// Decodes the slots `wanted`, in ascending order, each to the position of `values` that stands beside it.
// Slots that the row lacks leave their positions as they are.
void decode_row_columns(std::string_view row, std::span<const uint32_t> wanted,
                        std::span<const uint32_t> positions, std::span<Value> values);

// How a value is written as the cell of a row.
size_t cell_payload_size(const Value& value) noexcept;
bool is_fixed_width(StoredTag tag) noexcept;
void append_cell(const Value& value, std::string& row);
void write_cell_payload(const Value& value, char* payload) noexcept;

}  // namespace vorlane
