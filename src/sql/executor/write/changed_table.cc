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

void ChangedTable::insert(const Row& row, Triggers& triggers) {
  admit(row, triggers);
  store(row, triggers);
}

std::optional<Collision> ChangedTable::try_insert(const Row& row, const IndexDef* first, Triggers& triggers) {
  admit(row, triggers);
  std::optional<Collision> collision = rows_.find_collision(row, first);
  if (!collision) store(row, triggers);
  return collision;
}

void ChangedTable::store(const Row& row, Triggers& triggers) {
  rows_.insert(row);
  triggers.after_row(nullptr, &row);
}

void ChangedTable::update(const TargetRow& row, const SetClause& set, Triggers& triggers) {
  announce(row, triggers);
  constraints_.check_changed_row(*row.new_row, queries_.context);
  check_changed_keys(row, set);
  check_restrictions(row);
  rows_.update(row.key, row.old_row, *row.new_row);
  check_restrictions(row);  // by now it may refer to what it was itself
}

void ChangedTable::remove(const TargetRow& row, Triggers& triggers) {
  announce(row, triggers);
  check_restrictions(row);
  rows_.remove(row.key, row.old_row);
}

// A generated column may change with any UPDATE: it may read the clock, or come from an older version that
// understood it otherwise.
bool ChangedTable::updates_unseen(const SetClause& set, const Triggers& of_update) {
  const auto changes = [&](ColumnPosition column) {
    return schema().columns[column].generated_kind || set.assigns(column);
  };
  const auto follow = [&](ReferringRows& rows) {
    return std::ranges::any_of(rows.referred().columns, changes);
  };
  return of_update.empty() && std::ranges::none_of(referring_rows(), follow);
}

uint64_t ChangedTable::clear() { return rows_.clear(); }

// Before a row is written.

void ChangedTable::admit(const Row& row, Triggers& triggers) {
  constraints_.check_new_row(row, queries_.context);
  check_own_keys(row);
  if (!triggers.fire_before_rows()) return;
  triggers.before_row(nullptr, &row);
  check_own_keys(row);  // a trigger may have taken a parent away, to which nothing refers yet
}

void ChangedTable::announce(const TargetRow& row, Triggers& triggers) {
  if (!triggers.fire_before_rows()) return;
  const WriteTxn& txn = queries_.writer();
  const uint64_t changes = txn.mutation_count();
  triggers.before_row(&row.old_row, row.new_row_or_null());
  if (txn.mutation_count() == changes) return;
  const std::optional<Row> current = read(row.key);
  if (!current || !std::ranges::equal(*current, row.old_row, values_identical))
    throw SqlError(SqlError::Unsupported, "a BEFORE trigger cannot modify or delete the row being processed");
}

// Constraints.

void ChangedTable::check_own_keys(std::span<const Value> row) {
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
