#include "sql/executor/write/foreign_key_check.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "sql/encoding/decode_plan.h"
#include "sql/encoding/row_key.h"
#include "sql/executor/write/deferred_checks.h"
#include "sql/schema/referencing_keys.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

std::vector<std::string> column_names(const TableSchema& table, std::span<const ColumnPosition> columns) {
  std::vector<std::string> names;
  for (const ColumnPosition column : columns) names.push_back(table.columns[column].name);
  return names;
}

// Null when the constraint was dropped or changed since.
const TableForeignKey* find_key(const TableSchema& child, const PendingFkCheck& check) {
  for (const TableForeignKey& key : child.foreign_keys)
    if (key.foreign_table == check.parent_table && key.referred_columns == check.parent_columns &&
        column_names(child, key.columns) == check.child_columns)
      return &key;
  return nullptr;
}

}  // namespace

void ForeignKeyCheck::check_row(std::span<const Value> row) {
  if (has_null(row)) return;
  if (key_.deferrable && key_.initially_deferred) return defer(row);
  if (is_own_parent(row)) return;
  check_stored_row(row);
}

void ForeignKeyCheck::check_stored_row(std::span<const Value> row) {
  if (!has_null(row) && !has_parent(row))
    throw SqlError(SqlError::ForeignKeyViolation, key_.name.value_or(key_.foreign_table));
}

bool ForeignKeyCheck::has_null(std::span<const Value> row) const noexcept {
  return std::ranges::any_of(key_.columns, [&](ColumnPosition column) { return row[column].is_null(); });
}

void ForeignKeyCheck::defer(std::span<const Value> row) {
  std::string row_key;
  encode_row_key(row, child_.primary_key, row_key);
  txn_.companions.get<DeferredChecks>().add({.child_table = child_.name,
                                             .child_key = std::move(row_key),
                                             .child_columns = column_names(child_, key_.columns),
                                             .parent_table = key_.foreign_table,
                                             .parent_columns = key_.referred_columns});
}

// The parent.

const ForeignKeyCheck::Parent& ForeignKeyCheck::resolved_parent() {
  if (parent_) return *parent_;
  const TableSchema* const table = find_parent(catalog_, child_, key_);
  if (table == nullptr) throw SqlError(SqlError::TableNotFound, key_.foreign_table);
  Parent parent{.table = table, .referred = resolve_foreign_key(*table, key_)};
  parent.rows = &txn_.open_table(table->name);
  parent.entries = parent.rows;
  parent.collations = parent.referred.collations;
  if (const IndexDef* const index = parent.referred.backing_index) {
    if (!index->is_current())
      throw SqlError(SqlError::ForeignKeyViolation,
                     fmt::format("index '{}' of '{}' needs REINDEX", index->name, table->name));
    parent.entries = &txn_.open_table(index_tree_name(table->name, index->name));
    parent.collations = index->key_collations();
  }
  parent.is_exact = parent.collations == parent.referred.collations;
  return parent_.emplace(std::move(parent));
}

// A row that is its own parent need not be stored yet.
bool ForeignKeyCheck::is_own_parent(std::span<const Value> row) {
  if (key_.foreign_table != child_.name) return false;
  const ResolvedForeignKey& referred = resolved_parent().referred;
  searched_key_.clear();
  found_.clear();
  encode_row_key_collated(row, key_.columns, referred.collations, searched_key_);
  encode_row_key_collated(row, referred.columns, referred.collations, found_);
  return searched_key_ == found_;
}

bool ForeignKeyCheck::has_parent(std::span<const Value> row) {
  const Parent& parent = resolved_parent();
  searched_key_.clear();
  encode_row_key_collated(row, key_.columns, parent.collations, searched_key_);
  if (!parent.is_exact)
    return txn_.get(*parent.entries, searched_key_, found_) && equals_parent_row(row, found_);

  std::optional<std::string>& verified_key = parent.entries->verified_key;
  if (verified_key == searched_key_) return true;
  if (!txn_.has(*parent.entries, searched_key_)) return false;
  verified_key = searched_key_;
  return true;
}

// The index takes more values for equal than the columns of the parent do: its row must tell.
bool ForeignKeyCheck::equals_parent_row(std::span<const Value> row, std::string_view parent_key) const {
  const auto& [columns, collations, index] = parent_->referred;
  std::string stored;
  if (!txn_.get(*parent_->rows, parent_key, stored)) return false;
  const Row parent_row = DecodePlan::of_whole_row(*parent_->table).decode_row(parent_key, stored, context_);
  std::string key;
  std::string expected_key;
  encode_row_key_collated(parent_row, columns, collations, key);
  encode_row_key_collated(row, key_.columns, collations, expected_key);
  return key == expected_key;
}

std::vector<ForeignKeyCheck> foreign_key_checks(WriteTxn& txn, const Catalog& catalog,
                                                const TableSchema& table, const StatementContext& context) {
  std::vector<ForeignKeyCheck> checks;
  checks.reserve(table.foreign_keys.size());
  for (const TableForeignKey& key : table.foreign_keys)
    checks.emplace_back(txn, catalog, table, key, context);
  return checks;
}

void drain_deferred_fk_checks(WriteTxn& txn, const Catalog& catalog, const StatementContext& context) {
  const DeferredChecks* const deferred = txn.companions.find<DeferredChecks>();
  if (deferred == nullptr) return;
  const TableForeignKey* key = nullptr;
  std::optional<ForeignKeyCheck> check;  // of `key`
  std::string row;
  for (const PendingFkCheck& pending : deferred->all()) {
    txn.spill_beyond();
    const TablePtr child = catalog.get_table(pending.child_table);
    const TableForeignKey* const pending_key = child != nullptr ? find_key(*child, pending) : nullptr;
    if (pending_key == nullptr || !txn.get(txn.open_table(child->name), pending.child_key, row)) continue;
    if (key != pending_key) {
      key = pending_key;
      check.emplace(txn, catalog, *child, *key, context);
    }
    check->check_stored_row(DecodePlan::of_whole_row(*child).decode_row(pending.child_key, row, context));
  }
}

}  // namespace vorlane
