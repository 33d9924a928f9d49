#include "sql/encoding/successor.h"

#include <algorithm>
#include <vector>

#include "sql/encoding/missing_column.h"
#include "sql/encoding/row_layout.h"
#include "sql/tree/expr_traits.h"
#include "txn/tree/cursor.h"

// Each side deals the slots of its rows by itself. Both have `person (id, name)`, one adds `email` and the
// other `phone`: both lie in the second slot, and under the other definition every address would be a phone
// number. So a slot may have only one column. Where one side has a column and the other none, since it was
// dropped there or never added, a row must read as though ALTER TABLE had added or dropped it here.

namespace vorlane {
namespace {

bool is_same_column(const TableColumn& before, const TableColumn& now) {
  return before.name == now.name && before.data_type == now.data_type &&
         before.is_virtual() == now.is_virtual();
}

bool have_same_key(const TableSchema& before, const TableSchema& now) {
  return std::ranges::equal(before.primary_key, now.primary_key, [&](size_t old_position, size_t position) {
    return is_same_column(before.columns[old_position], now.columns[position]);
  });
}

const TableColumn* column_in_slot(const TableSchema& table, size_t slot) {
  const uint32_t position = slot < table.slot_columns.size() ? table.slot_columns[slot] : table.kNoColumn;
  return position != table.kNoColumn ? &table.columns[position] : nullptr;
}

// Whether each column that both know lies in the same slot, and is the same.
bool have_same_slots(const TableSchema& before, const TableSchema& now) {
  for (size_t slot = 0; slot < before.slot_columns.size(); ++slot) {
    const TableColumn* const old_column = column_in_slot(before, slot);
    const TableColumn* const column = column_in_slot(now, slot);
    if (old_column == nullptr) continue;
    if (column != nullptr ? !is_same_column(*old_column, *column)
                          : now.find_column(old_column->name) != std::nullopt)
      return false;
  }
  return true;
}

// What a row may have in a slot: then it loses no value, and gets none but the DEFAULT of a new column.
struct Admitted {
  bool missing = true, null = true, value = true;

  bool all() const { return missing && null && value; }
  bool admits(SlotContent::State content) const {
    return content == SlotContent::Missing ? missing : content == SlotContent::Null ? null : value;
  }
};

// Whether rows can do without it. ADD COLUMN tries the DEFAULT, and writes one that varies into each row.
bool suits_old_rows(const TableSchema& table, const TableColumn& column) {
  if (!column.default_value) return column.nullable || column.is_virtual();
  if (!expr_is_constant(column.default_value->expr)) return false;
  missing_column_value(column, table.strict, {});
  return true;
}

Admitted admitted_in(size_t slot, const TableSchema& before, const TableSchema& now) {
  const TableColumn* const old_column = column_in_slot(before, slot);
  const TableColumn* const column = column_in_slot(now, slot);
  if (old_column == nullptr && column == nullptr) return {};
  if (column == nullptr) return {.missing = !old_column->default_value, .value = false};

  const bool has_default = column->default_value.has_value();
  const bool may_be_null = column->nullable || column->is_virtual();
  if (old_column == nullptr)
    return {.missing = suits_old_rows(now, *column), .null = may_be_null && !has_default, .value = false};
  const bool nulls_may_stay = may_be_null || !old_column->nullable;
  return {.missing = old_column->default_value == column->default_value && (nulls_may_stay || has_default),
          .null = nulls_may_stay};
}

}  // namespace

bool can_read_rows_of(Txn& txn, const TableSchema& before, const TableSchema& now) {
  if (!have_same_key(before, now) || !have_same_slots(before, now)) return false;
  const size_t old_slots = before.slot_columns.size(), slots = now.slot_columns.size();
  std::vector<std::pair<size_t, Admitted>> doubtful;
  for (size_t slot = 0; slot < std::max(old_slots, slots); ++slot) {
    const Admitted admitted = admitted_in(slot, before, now);
    if (slot < old_slots ? !admitted.all() : !admitted.missing) doubtful.emplace_back(slot, admitted);
  }
  if (doubtful.empty() && old_slots <= slots) return true;

  Cursor cursor(txn, txn.open_tree(now.name).root);
  for (bool more = cursor.seek(""); more; more = cursor.next()) {
    const std::string_view row = cursor.value();
    // A slot that `now` has yet to deal would hide the DEFAULT of the column that gets it.
    if (StoredRow(row).slots() > slots) return false;
    SlotFinder finder(RowLayout::of(before), row);
    for (const auto& [slot, admitted] : doubtful)
      if (!admitted.admits(finder.find(slot).state)) return false;
  }
  return true;
}

}  // namespace vorlane
