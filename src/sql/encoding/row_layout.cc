#include "sql/encoding/row_layout.h"

namespace vorlane {
namespace {

// Dropped and VIRTUAL columns have a slot and nothing in it.
uint32_t stored_column(const TableSchema& table, size_t slot) {
  const uint32_t column = table.slot_columns[slot];
  return column != TableSchema::kNoColumn && !table.columns[column].is_virtual() ? column : kEmptySlot;
}

uint8_t compact_cell_size(const TableColumn& column) {
  const size_t payload = fixed_payload_size(stored_tag(column.data_type.tag));
  return static_cast<uint8_t>(payload != 0 ? 1 + payload : 0);
}

}  // namespace

RowLayout::RowLayout(const TableSchema& table) {
  const size_t slots = table.slot_columns.size();
  for (size_t slot = 0; slot < slots; ++slot) {
    columns_.push_back(stored_column(table, slot));
    cell_sizes_.push_back(columns_[slot] != kEmptySlot ? compact_cell_size(table.columns[columns_[slot]])
                                                       : 0);
  }

  head_ = slots | kCompactRow;
  const size_t told = std::min(slots, kSlotsAtOneLook + 1);
  for (size_t slot = 0; slot < told; ++slot)
    if (is_empty(slot)) head_ |= uint64_t{1} << (kHeaderBits + slot);

  auto offset = static_cast<uint32_t>(2 + (slots + 7) / 8);
  for (size_t slot = 0; slot < told; ++slot) {
    head_offsets_.push_back(offset);
    if (!is_empty(slot) && cell_sizes_[slot] == 0) break;
    offset += cell_sizes_[slot];
  }
}

}  // namespace vorlane
