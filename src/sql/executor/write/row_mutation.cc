#include "sql/executor/write/row_mutation.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "sql/encoding/row_key.h"
#include "sql/executor/write/foreign_key_check.h"
#include "sql/executor/write/referring_rows.h"
#include "sql/executor/write/row_constraints.h"
#include "sql/executor/write/table_rows.h"
#include "sql/value/sql_error.h"

namespace vorlane {

// A table of which the statement changes rows, with its foreign keys in both directions.
struct RowMutation::ChangedTable {
  const RowConstraints& constraints;
  TableRows rows;
  std::vector<ForeignKeyCheck> own_keys;  // in the order of the table's foreign keys
  std::vector<ReferringRows> referring;
};

// Rows of one table that change one after the other, and how far that has come.
struct RowMutation::Batch {
  ChangedTable* table;
  const SetClause* set;  // null: the rows are deleted
  std::vector<TargetRow> rows;
  uint64_t seen_changes;                     // the transaction's, when the rows were read or one was written
  std::unique_ptr<const SetClause> own_set;  // of a referential action

  size_t turn = 0;            // of this row
  bool is_written = false;    // it is changed, and now
  size_t next_referring = 0;  // those that refer to it by this foreign key, or one behind it, have to follow
  bool is_stale = false;      // others have written meanwhile, so that the remaining rows may have changed

  bool is_last_row() const noexcept { return turn + 1 == rows.size(); }
  bool has_all_followers() const noexcept { return next_referring == table->referring.size(); }
  void end_turn() noexcept {
    ++turn;
    is_written = false;
    next_referring = 0;
  }
};

namespace {

const Row* new_row_of(const TargetRow& row) noexcept { return row.new_row ? &*row.new_row : nullptr; }

ReferentialAction action_for(const TableForeignKey& key, const TargetRow& parent) noexcept {
  return parent.new_row ? key.on_update : key.on_delete;
}

// A RESTRICT key does not wait for what the rest of the statement would do.
void check_restrictions(std::span<ReferringRows> referring_rows, const TargetRow& row) {
  for (ReferringRows& referring : referring_rows) {
    if (action_for(referring.key(), row) != ReferentialAction::Restrict ||
        !referring.lose_parent(row.old_row, new_row_of(row)))
      continue;
    std::vector<std::string> keys = referring.find(row.old_row, 2);
    const bool may_refer_to_itself = !row.new_row && &referring.child() == &referring.parent();
    if (may_refer_to_itself) std::erase(keys, row.key);
    if (!keys.empty())
      throw SqlError(SqlError::ForeignKeyViolation,
                     fmt::format("cannot change '{}': referenced by '{}'", referring.parent().name,
                                 referring.child().name));
  }
}

// The parents of a changed row. It is enough that SET names a column of the key: its value may have lost its
// parent just now.
void check_own_keys(const TableSchema& table, std::span<ForeignKeyCheck> own_keys, const SetClause& set,
                    const TargetRow& row) {
  const auto changes = [&](ColumnPosition column) {
    return !values_identical(row.old_row[column], (*row.new_row)[column]);
  };
  const bool moves = std::ranges::any_of(table.primary_key, changes);
  for (size_t i = 0; i < own_keys.size(); ++i)
    if (moves || std::ranges::any_of(table.foreign_keys[i].columns, [&](ColumnPosition column) {
          return changes(column) || set.assigns(column);
        }))
      own_keys[i].check_row(*row.new_row);
}

// What the foreign key of rows that have lost their parent becomes; `new_parent` is for CASCADE.
std::unique_ptr<const SetClause> make_key_change(ReferringRows& referring, ReferentialAction action,
                                                 const Row* new_parent) {
  const TableSchema& child = referring.child();
  const std::vector<ColumnPosition>& columns = referring.key().columns;
  auto set = std::make_unique<SetClause>(child);
  for (size_t i = 0; i < columns.size(); ++i) {
    Expr value;
    if (action == ReferentialAction::Cascade)
      value = LiteralExpr{(*new_parent)[referring.referred().columns[i]]};
    else if (action == ReferentialAction::SetDefault && child.columns[columns[i]].default_value)
      value = child.columns[columns[i]].default_value->expr;
    set->assign(columns[i], std::move(value));
  }
  return set;
}

}  // namespace

RowMutation::RowMutation(WriteTxn& txn, const Catalog& catalog, const StatementContext& context)
    : txn_(txn), catalog_(catalog), context_(context) {}

RowMutation::~RowMutation() = default;

MutationResult RowMutation::update(const TableSchema& table, const SetClause& set,
                                   std::vector<TargetRow> rows) {
  return run(make_batch(table, &set, std::move(rows)));
}

MutationResult RowMutation::remove(const TableSchema& table, std::vector<TargetRow> rows) {
  return run(make_batch(table, nullptr, std::move(rows)));
}

MutationResult RowMutation::replace(const TableSchema& table, const SetClause& set, TargetRow row) {
  Batch batch{.table = &open(table), .set = &set, .seen_changes = txn_.mutation_count()};
  batch.rows.push_back(std::move(row));
  return run(std::move(batch));
}

RowMutation::ChangedTable& RowMutation::open(const TableSchema& table) {
  std::unique_ptr<ChangedTable>& opened = tables_[&table];
  if (opened != nullptr) return *opened;
  opened = std::make_unique<ChangedTable>(RowConstraints::of(table), TableRows(txn_, table, context_),
                                          foreign_key_checks(txn_, catalog_, table, context_));
  for (const ReferencingKey& reference : referencing_foreign_keys(catalog_.objects(), table.name))
    opened->referring.emplace_back(txn_, table, reference, context_);
  return *opened;
}

RowMutation::Batch RowMutation::make_batch(const TableSchema& table, const SetClause* set,
                                           std::vector<TargetRow> rows) {
  if (set != nullptr) {
    CancelTicker ticker(context_.cancel);
    for (TargetRow& row : rows) {
      ticker.tick();
      row.new_row = set->apply(row.old_row, context_);
    }
  }
  return {.table = &open(table), .set = set, .rows = std::move(rows), .seen_changes = txn_.mutation_count()};
}

// The steps. Batches lie on a stack of their own, those that follow a row above the batch of that row.

MutationResult RowMutation::run(Batch statement_rows) {
  MutationResult result;
  std::vector<Batch> batches;
  batches.push_back(std::move(statement_rows));
  while (!batches.empty()) {
    txn_.check();
    Batch& batch = batches.back();
    const bool is_statement = batches.size() == 1;
    if (batch.turn == batch.rows.size()) {
      batches.pop_back();
    } else if (!batch.is_written) {
      write_row(batch);
    } else if (!batch.has_all_followers()) {
      std::optional<Batch> followers = take_followers(batch);
      if (!followers) continue;
      // So a chain of rows, each referring to the last, takes no more room than two of them.
      if (!is_statement && batch.is_last_row() && batch.has_all_followers()) batches.pop_back();
      batches.push_back(*std::move(followers));
    } else {
      if (is_statement) add_to_result(batch, result);
      batch.end_turn();
    }
  }
  return result;
}

void RowMutation::write_row(Batch& batch) {
  TargetRow& row = batch.rows[batch.turn];
  TableRows& rows = batch.table->rows;
  batch.is_stale |= txn_.mutation_count() != batch.seen_changes;
  if (batch.is_stale && !refresh(batch, row)) return batch.end_turn();

  if (row.new_row) {
    batch.table->constraints.check_changed_row(*row.new_row, context_);
    check_own_keys(rows.table(), batch.table->own_keys, *batch.set, row);
  }
  check_restrictions(batch.table->referring, row);

  if (row.new_row)
    rows.update(row.key, row.old_row, *row.new_row);
  else
    rows.remove(row.key, row.old_row);
  batch.is_written = true;
  batch.seen_changes = txn_.mutation_count();
}

// False: the row is gone.
bool RowMutation::refresh(const Batch& batch, TargetRow& row) {
  std::optional<Row> current = batch.table->rows.read(row.key);
  if (!current) return false;
  if (std::ranges::equal(*current, row.old_row, values_identical)) return true;
  row.old_row = *std::move(current);
  if (batch.set != nullptr) row.new_row = batch.set->apply(row.old_row, context_);
  return true;
}

// The rows that refer to the one whose turn it is by the next foreign key, if they have to change with it.
std::optional<RowMutation::Batch> RowMutation::take_followers(Batch& batch) {
  const TargetRow& parent = batch.rows[batch.turn];
  ReferringRows& referring = batch.table->referring[batch.next_referring++];
  const ReferentialAction action = action_for(referring.key(), parent);
  if (action == ReferentialAction::Restrict) return std::nullopt;  // there are none
  if (!referring.lose_parent(parent.old_row, new_row_of(parent))) return std::nullopt;
  const bool waits = action == ReferentialAction::NoAction;
  const std::vector<std::string> keys = referring.find(parent.old_row, waits ? 1 : SIZE_MAX);
  if (keys.empty()) return std::nullopt;
  if (waits) {
    orphans_.push_back({&referring, parent.old_row});
    return std::nullopt;
  }

  std::vector<TargetRow> rows = read_rows(referring.child(), keys);
  if (action == ReferentialAction::Cascade && !parent.new_row)
    return make_batch(referring.child(), nullptr, std::move(rows));
  auto set = make_key_change(referring, action, new_row_of(parent));
  Batch followers = make_batch(referring.child(), set.get(), std::move(rows));
  followers.own_set = std::move(set);
  return followers;
}

// Of the statement's own rows, as actions and triggers have left them.
void RowMutation::add_to_result(Batch& batch, MutationResult& result) {
  ++result.count;
  if (!keeps_rows_) return;
  TargetRow& row = batch.rows[batch.turn];
  if (row.new_row && txn_.mutation_count() != batch.seen_changes) {
    std::string key;
    encode_row_key(*row.new_row, batch.table->rows.table().primary_key, key);
    if (std::optional<Row> current = batch.table->rows.read(key)) row.new_row = std::move(current);
  }
  result.rows.push_back({std::move(row.old_row), std::move(row.new_row)});
}

// Keys that may wait for the end of the statement.

void RowMutation::check_orphans() {
  for (const auto& [referring, parent] : std::exchange(orphans_, {})) {
    ChangedTable& child = open(referring->child());
    const size_t key = &referring->key() - referring->child().foreign_keys.data();
    for (const TargetRow& row : read_rows(referring->child(), referring->find(parent)))
      child.own_keys[key].check_row(row.old_row);
  }
}

std::vector<TargetRow> RowMutation::read_rows(const TableSchema& table,
                                              const std::vector<std::string>& keys) {
  TableRows& stored_rows = open(table).rows;
  std::vector<TargetRow> rows;
  for (const std::string& key : keys)
    if (std::optional<Row> row = stored_rows.read(key)) rows.push_back({key, *std::move(row), std::nullopt});
  return rows;
}

}  // namespace vorlane
