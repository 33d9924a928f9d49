#include "sql/executor/write/changed_table.h"

#include <fmt/format.h>

#include <algorithm>

#include "sql/executor/write/row_constraints.h"
#include "sql/executor/write/set_clause.h"
#include "sql/value/sql_error.h"

namespace vorlane {

ChangedTable::ChangedTable(const QueryContext& queries, const TableSchema& table)
    : queries_(queries),
      constraints_(RowConstraints::of(table)),
      rows_(queries.writer(), table, queries.context),
      own_keys_(foreign_key_checks(queries.writer(), queries.catalog, table, queries.context)) {}

// Changes.

void ChangedTable::insert(std::span<const Value> row) {
  check_new_row(row);
  store(row);
}

std::optional<Collision> ChangedTable::try_insert(std::span<const Value> row, const IndexDef* first) {
  check_new_row(row);
  std::optional<Collision> collision = rows_.find_collision(row, first);
  if (!collision) store(row);
  return collision;
}

void ChangedTable::store(std::span<const Value> row) { rows_.insert(row); }

void ChangedTable::update(const TargetRow& row, const SetClause& set) {
  constraints_.check_changed_row(*row.new_row, queries_.context);
  check_changed_keys(row, set);
  check_restrictions(row);
  rows_.update(row.key, row.old_row, *row.new_row);
}

void ChangedTable::remove(const TargetRow& row) {
  check_restrictions(row);
  rows_.remove(row.key, row.old_row);
}

uint64_t ChangedTable::clear() { return rows_.clear(); }

// Constraints.

void ChangedTable::check_new_row(std::span<const Value> row) {
  constraints_.check_new_row(row, queries_.context);
  for (ForeignKeyCheck& key : own_keys_) key.check_row(row);
}

// It is enough that SET names a column of a foreign key: its value may have lost its parent just now.
void ChangedTable::check_changed_keys(const TargetRow& row, const SetClause& set) {
  const auto changes = [&](ColumnPosition column) {
    return !values_identical(row.old_row[column], (*row.new_row)[column]);
  };
  const auto is_touched = [&](ColumnPosition column) { return changes(column) || set.assigns(column); };
  const bool moves = std::ranges::any_of(schema().primary_key, changes);
  for (size_t i = 0; i < own_keys_.size(); ++i)
    if (moves || std::ranges::any_of(schema().foreign_keys[i].columns, is_touched))
      own_keys_[i].check_row(*row.new_row);
}

// A RESTRICT key does not wait for what the rest of the statement would do.
void ChangedTable::check_restrictions(const TargetRow& row) {
  for (ReferringRows& referring : referring_rows()) {
    if (referring.action(row.new_row_or_null()) != ReferentialAction::Restrict ||
        !referring.lose_parent(row.old_row, row.new_row_or_null()))
      continue;
    std::vector<std::string> keys = referring.find(row.old_row, 2);
    const bool may_refer_to_itself = !row.new_row && &referring.child() == &schema();
    if (may_refer_to_itself) std::erase(keys, row.key);
    if (!keys.empty())
      throw SqlError(SqlError::ForeignKeyViolation, fmt::format("cannot change '{}': referenced by '{}'",
                                                                schema().name, referring.child().name));
  }
}

void ChangedTable::check_parent(const TableForeignKey& key, std::span<const Value> row) {
  own_keys_[&key - schema().foreign_keys.data()].check_row(row);
}

std::span<ReferringRows> ChangedTable::referring_rows() {
  if (!referring_) {
    referring_.emplace();
    for (const ReferencingKey& key : referencing_foreign_keys(queries_.catalog.objects(), schema().name))
      referring_->emplace_back(queries_.writer(), schema(), key, queries_.context);
  }
  return *referring_;
}

}  // namespace vorlane
