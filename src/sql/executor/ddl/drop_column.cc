#include "sql/executor/ddl/drop_column.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "sql/executor/ddl/rename.h"
#include "sql/executor/ddl/trigger.h"
#include "sql/schema/catalog_save.h"
#include "sql/schema/referencing_keys.h"
#include "sql/schema/table_scope.h"
#include "sql/value/sql_error.h"
#include "vector/stored_segment.h"

namespace vorlane {
namespace {

[[noreturn]] void refuse(const TableColumn& column, std::string_view reason) {
  throw SqlError(SqlError::Unsupported, fmt::format("column '{}' is {}", column.name, reason));
}

bool reads(const StoredExpr& stored, const TableSchema& table, const TableColumn& column) {
  return std::ranges::binary_search(expr_column_positions(stored.expr, table), column.position);
}

// What keeps a column.

void check_keys(const Catalog& catalog, const TableSchema& table, const TableColumn& column) {
  if (table.is_key_column(column.position))
    throw SqlError(SqlError::Unsupported, "cannot drop primary key column");
  for (const IndexDef& index : table.indexes)
    for (const IndexKey& key : index.keys)
      if (const auto* plain = std::get_if<KeyColumn>(&key); plain && plain->position == column.position)
        refuse(column, fmt::format("indexed by '{}'; drop the index first", index.name));
  for (const TableForeignKey& key : table.foreign_keys)
    if (std::ranges::count(key.columns, column.position) != 0) refuse(column, "part of a foreign key");
  for (const auto& [child, key] : referencing_foreign_keys(catalog.objects(), table.name))
    if (child->name != table.name && std::ranges::count(key->referred_columns, column.name) != 0)
      refuse(column, fmt::format("referenced by a foreign key in '{}'", child->name));
}

void check_computations(const TableSchema& table, const TableColumn& column) {
  const auto refuse_for_check = [&](const std::optional<std::string>& name) {
    refuse(column, fmt::format("used in CHECK constraint '{}'", name.value_or("<unnamed>")));
  };
  for (const auto& [name, condition] : table.check_constraints)
    if (ascii_lower(condition.sql).find(column.name) != std::string::npos || reads(condition, table, column))
      refuse_for_check(name);
  for (const TableColumn& other : table.columns) {
    if (other.position == column.position) continue;
    if (other.generated && reads(*other.generated, table, column))
      refuse(column, fmt::format("referenced by generated column '{}'", other.name));
    if (other.check && reads(*other.check, table, column)) refuse_for_check(other.check_name);
  }
}

void check_triggers(const Catalog& catalog, const TableSchema& table, const TableColumn& column) {
  for (const TriggerPtr& trigger : triggers_of_table(catalog, table))
    if (trigger_names_column(*trigger, column.name))
      refuse(column, fmt::format("used in trigger '{}'", trigger->name));
}

// What goes with it.

bool computes_from(const IndexDef& index, const TableSchema& table, const TableColumn& column) {
  if (index.predicate && reads(*index.predicate, table, column)) return true;
  return std::ranges::any_of(index.keys, [&](const IndexKey& key) {
    const auto* computed = std::get_if<StoredExpr>(&key);
    return computed != nullptr && reads(*computed, table, column);
  });
}

// Of a column that no key of any kind has.
TableSchema without_column(TableSchema table, ColumnPosition removed) {
  table.dropped_slots.push_back(table.slot_of(removed));
  std::ranges::sort(table.dropped_slots);
  table.columns.erase(table.columns.begin() + removed);

  const auto close_gap = [removed](ColumnPosition& position) { position -= position > removed; };
  for (TableColumn& column : table.columns) close_gap(column.position);
  std::ranges::for_each(table.primary_key, close_gap);
  for (TableForeignKey& key : table.foreign_keys) std::ranges::for_each(key.columns, close_gap);
  for (IndexDef& index : table.indexes) {
    for (IndexKey& key : index.keys)
      if (auto* plain = std::get_if<KeyColumn>(&key)) close_gap(plain->position);
    std::erase(index.ann_filter_cols, removed);
    std::ranges::for_each(index.ann_filter_cols, close_gap);
  }
  table.compute_layout();
  return table;
}

}  // namespace

void drop_column(const DdlContext& ddl, const TableSchema& table, const DropColumn& drop) {
  if (drop.if_exists && !table.find_column(drop.name)) return drop_ann_segment(ddl.txn, table.name);
  const TableColumn& column = table.columns[table.resolve_column(drop.name)];
  check_keys(ddl.catalog, table, column);
  check_computations(table, column);
  check_triggers(ddl.catalog, table, column);

  drop_ann_segment(ddl.txn, table.name);
  TableSchema remaining = table;
  remaining.indexes.clear();
  for (const IndexDef& index : table.indexes) {
    if (computes_from(index, table, column))
      ddl.txn.drop_table(index_tree_name(table.name, index.name));
    else
      remaining.indexes.push_back(index);
  }
  ddl.catalog.insert_table(save_table_schema(ddl.txn, without_column(std::move(remaining), column.position)));
}

}  // namespace vorlane
