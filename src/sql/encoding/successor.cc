#include "sql/encoding/successor.h"

#include <algorithm>

#include "sql/encoding/row_codec.h"
#include "txn/tree/cursor.h"

namespace vorlane {
namespace {

// Whether the column `now` can be read from where the column at `position` was stored. Under another name it
// may be that one, renamed, or another that was added here, too.
bool continues_column(const TableSchema& before, size_t position, const TableColumn& now) {
  return before.columns[position].data_type == now.data_type && before.find_column(now.name) == position;
}

// Whether the columns that both definitions know lie in the same slots, and make the same key.
bool have_same_layout(const TableSchema& before, const TableSchema& now) {
  const auto continues = [&](size_t old_position, size_t position) {
    return old_position == TableSchema::kNoColumn || position == TableSchema::kNoColumn ||
           continues_column(before, old_position, now.columns[position]);
  };
  if (!std::ranges::equal(before.primary_key, now.primary_key, continues)) return false;
  for (size_t slot = 0; slot < std::min(before.slot_columns.size(), now.slot_columns.size()); ++slot)
    if (!continues(before.slot_columns[slot], now.slot_columns[slot])) return false;
  return true;
}

// How many slots a row must have to lack no column that has another DEFAULT now.
size_t slots_with_other_defaults(const TableSchema& before, const TableSchema& now) {
  for (size_t slots = std::min(before.slot_columns.size(), now.slot_columns.size()); slots > 0; --slots) {
    const size_t old_position = before.slot_columns[slots - 1], position = now.slot_columns[slots - 1];
    if (old_position != TableSchema::kNoColumn && position != TableSchema::kNoColumn &&
        before.columns[old_position].default_value != now.columns[position].default_value)
      return slots;
  }
  return 0;
}

// Only a definition that lacks an ADD or a DROP COLUMN of the one before can meet a stray value.
bool may_have_stray_values(const TableSchema& before, const TableSchema& now) {
  return now.slot_columns.size() < before.slot_columns.size() ||
         !std::ranges::includes(now.dropped_slots, before.dropped_slots);
}

// Whether a row holds a value of which the definition `now` knows nothing: in a slot that it has yet to give
// away, or in one that was dropped here and has a column of another type there.
bool holds_stray_value(const StoredRow& row, const TableSchema& now) {
  for (size_t slot = 0, offset = row.first_cell(); slot < row.slots(); ++slot) {
    if (row.is_null(slot)) continue;
    if (slot >= now.slot_columns.size()) return true;
    const RowCell cell = row.cell_at(offset);
    offset = cell.next;
    const size_t position = now.slot_columns[slot];
    if (position != TableSchema::kNoColumn &&
        decode_cell_value(cell.tag, cell.payload).data_type() != now.columns[position].data_type)
      return true;
  }
  return false;
}

}  // namespace

bool can_read_rows_of(Txn& txn, const TableSchema& before, const TableSchema& now) {
  if (!have_same_layout(before, now)) return false;
  const size_t least_slots = slots_with_other_defaults(before, now);
  if (least_slots == 0 && !may_have_stray_values(before, now)) return true;
  Cursor cursor(txn, txn.open_tree(now.name).root);
  for (bool more = cursor.seek(""); more; more = cursor.next()) {
    const StoredRow row(cursor.value());
    if (row.slots() < least_slots || holds_stray_value(row, now)) return false;
  }
  return true;
}

}  // namespace vorlane
