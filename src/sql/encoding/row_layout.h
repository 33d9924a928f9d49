#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "sql/encoding/row_codec.h"
#include "sql/schema/table_schema.h"

namespace vorlane {

// What the schema of a table says about the bytes of its rows. Made once and kept with the schema.
class RowLayout {
 public:
  RowLayout() = default;  // says nothing
  explicit RowLayout(const TableSchema& table);

  static const RowLayout& of(const TableSchema& table) { return table.attachments.get<RowLayout>(table); }

  // Writes the row that is stored for these values, one for each column of the table.
  void encode(std::span<const Value> values, std::string& row) const { encode_row(values, columns_, row); }

  // The size of a slot's cell in a compact row; 0 where only the cell itself tells.
  size_t cell_size(size_t slot) const noexcept { return slot < cell_sizes_.size() ? cell_sizes_[slot] : 0; }

  // Whether no row that is written now has anything in the slot.
  bool is_empty(size_t slot) const noexcept { return columns_[slot] == kEmptySlot; }

  // The first slots have cells of fixed size. Where none of those before a slot is NULL, the place of the
  // slot's cell is known.
  size_t head_slots() const noexcept { return head_offsets_.size(); }
  uint32_t head_offset(size_t slot) const noexcept { return head_offsets_[slot]; }

  // Whether the row has the slots of today, and before this one, which is at most kSlotsAtOneLook, no NULL
  // but in those that are empty.
  static constexpr size_t kSlotsAtOneLook = 47;
  bool head_fits(std::string_view row, size_t slot) const noexcept {
    if (row.size() < sizeof head_) return false;
    const uint64_t before = ~(~uint64_t{0} << (kHeaderBits + slot));
    return ((load_le<uint64_t>(row.data()) ^ head_) & before) == 0;
  }

 private:
  static constexpr size_t kHeaderBits = 16;

  std::vector<uint32_t> columns_;  // by slot; kEmptySlot for dropped and VIRTUAL ones
  std::vector<uint8_t> cell_sizes_;
  std::vector<uint32_t> head_offsets_;  // up to that of the first cell of variable size
  uint64_t head_ = 0;                   // how a row begins that has all of these
};

// What a row has in one of its slots.
struct SlotContent {
  enum State : uint8_t {
    Missing,  // the row was written before there was such a slot
    Null,
    Present,
  };

  State state = Missing;
  StoredTag tag = StoredTag::Null;
  const char* data = nullptr;
  size_t size = 0;

  std::string_view payload() const noexcept { return {data, size}; }
  Value decode() const { return state == Present ? decode_cell_value(tag, payload()) : Value(); }
};

// Finds the contents of slots in one row, from the left to the right. The row may end behind the last of them
// that is not NULL.
class SlotFinder {
 public:
  SlotFinder(const RowLayout& layout, std::string_view row) : layout_(layout), bytes_(row), row_(row) {}

  // Of a slot behind those that were asked for before. Inline, since the trip of the result through memory
  // takes as long as the rest.
  [[gnu::always_inline]] SlotContent find(size_t slot) {
    if (slot >= row_.slots()) return {SlotContent::Missing};
    if (row_.is_null(slot)) return {SlotContent::Null};
    if (next_slot_ == 0) jump(slot);
    for (; next_slot_ < slot; ++next_slot_)
      if (!row_.is_null(next_slot_)) skip_cell();
    ++next_slot_;
    const RowCell cell = row_.cell_at(offset_);
    offset_ = cell.next;
    return {SlotContent::Present, cell.tag, cell.payload.data(), cell.payload.size()};
  }

 private:
  // As far to the slot as the layout alone tells.
  void jump(size_t slot) noexcept {
    if (layout_.head_slots() == 0) return;
    const size_t known = std::min(slot, layout_.head_slots() - 1);
    if (!layout_.head_fits(bytes_, known)) return;
    next_slot_ = known;
    offset_ = layout_.head_offset(known);
  }
  void skip_cell() {
    const size_t size = row_.compact() ? layout_.cell_size(next_slot_) : 0;
    offset_ = size != 0 ? offset_ + size : row_.cell_at(offset_).next;
  }

  const RowLayout& layout_;
  std::string_view bytes_;
  StoredRow row_;
  size_t next_slot_ = 0;
  size_t offset_ = row_.first_cell();
};

}  // namespace vorlane
