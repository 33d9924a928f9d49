#include "sql/executor/write/row_mutation.h"

#include <algorithm>
#include <utility>

#include "base/huge_pages.h"
#include "sql/encoding/row_key.h"
#include "sql/value/sql_error.h"

namespace vorlane {

// Rows of one table that change one after the other, and how far that has come.
struct RowMutation::Batch {
  ChangedTable* table;
  const SetClause* set;  // null: the rows are deleted
  std::vector<TargetRow> rows;
  uint64_t seen_changes = 0;                 // the transaction's, when the rows were read or one was written
  std::unique_ptr<const SetClause> own_set;  // of a referential action
  Triggers own_triggers;                     // likewise
  Triggers* statement_triggers = nullptr;    // null in the batch of an action
  uint64_t chain_length = 0;                 // how many actions lead from a row of the statement to these

  size_t turn = 0;            // of this row
  bool is_written = false;    // it is changed, and now
  size_t next_referring = 0;  // those that refer to it by this foreign key, or one behind it, have to follow
  bool is_stale = false;      // the remaining rows may have changed since they were read, or never were

  bool is_action() const noexcept { return statement_triggers == nullptr; }
  Triggers& triggers() noexcept { return is_action() ? own_triggers : *statement_triggers; }
  bool is_last_row() const noexcept { return turn + 1 == rows.size(); }
  bool has_all_followers() const { return next_referring == table->referring_rows().size(); }
  void end_turn() noexcept {
    rows[turn++] = {};  // it may be long
    is_written = false;
    next_referring = 0;
  }
};

namespace {

// A chain of actions comes to a row once for each of its foreign keys. One that goes on is fed by triggers
// that make new rows for it, and would fill the memory without ever nesting one firing in another.
class ChainLimit {
 public:
  // For a chain that has come to `table`.
  void check(uint64_t length, const TableSchema& table, WriteTxn& txn) {
    if (length <= kAlwaysAllowed) return;
    if (std::ranges::find(counted_, &table) == counted_.end()) {
      counted_.push_back(&table);
      limit_ += txn.open_tree(table.name).entries * table.foreign_keys.size();
    }
    if (length > limit_)
      throw SqlError(SqlError::Unsupported, "triggers keep a cascade of foreign keys from ending");
  }

 private:
  static constexpr uint64_t kAlwaysAllowed = 1000;

  std::vector<const TableSchema*> counted_;  // those whose rows are in limit_
  uint64_t limit_ = kAlwaysAllowed;
};

Row copy_columns(const Row& row, std::span<const ColumnPosition> columns) {
  Row copy(row.size());
  for (const ColumnPosition column : columns) copy[column] = row[column];
  return copy;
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

MutationResult RowMutation::update(const SetClause& set, std::vector<TargetRow> rows, Triggers& triggers) {
  CancelTicker ticker(queries_.cancel());
  for (TargetRow& row : rows) {
    ticker.tick();
    row.new_row = set.apply(row.old_row, queries_.context);
  }
  return run_statement(
      {.table = &target_, .set = &set, .rows = std::move(rows), .seen_changes = txn_.mutation_count()},
      triggers);
}

MutationResult RowMutation::remove(std::vector<TargetRow> rows, Triggers& triggers) {
  return run_statement({.table = &target_, .rows = std::move(rows), .is_stale = true}, triggers);
}

MutationResult RowMutation::replace(const SetClause& set, TargetRow row, Triggers& triggers) {
  Batch batch{
      .table = &target_, .set = &set, .seen_changes = txn_.mutation_count(), .statement_triggers = &triggers};
  batch.rows.push_back(std::move(row));
  return run(std::move(batch));
}

ChangedTable& RowMutation::open(const TableSchema& table) {
  if (&table == &target_.schema()) return target_;
  std::unique_ptr<ChangedTable>& opened = others_[&table];
  if (opened == nullptr) opened = std::make_unique<ChangedTable>(queries_, table);
  return *opened;
}

// The steps. Batches lie on a stack of their own, those that follow a row above the batch of that row.

MutationResult RowMutation::run_statement(Batch rows, Triggers& triggers) {
  rows.statement_triggers = &triggers;
  fire_before_statement(rows);
  MutationResult result = run(std::move(rows));
  triggers.after_statement();
  return result;
}

// Only here somebody may want to see all rows at a time.
void RowMutation::fire_before_statement(Batch& batch) {
  if (batch.is_stale && batch.triggers().show_coming_rows()) {
    CancelTicker ticker(queries_.cancel());
    std::erase_if(batch.rows, [&](TargetRow& row) {
      ticker.tick();
      return !refresh(batch, row);
    });
  }
  batch.triggers().before_statement(batch.rows);
}

MutationResult RowMutation::run(Batch statement_rows) {
  MutationResult result;
  if (keeps_rows_) reserve_huge_pages(result.rows, statement_rows.rows.size());
  ChainLimit limit;
  std::vector<Batch> batches;
  batches.push_back(std::move(statement_rows));
  while (!batches.empty()) {
    txn_.check();
    Batch& batch = batches.back();
    if (batch.turn == batch.rows.size()) {
      batch.own_triggers.after_statement();
      batches.pop_back();
    } else if (!batch.is_written) {
      write_row(batch);
    } else if (!batch.has_all_followers()) {
      std::optional<Batch> followers = take_followers(batch);
      if (!followers) continue;
      limit.check(followers->chain_length, followers->table->schema(), txn_);
      // So a chain of rows, each referring to the last, takes no more room than two of them.
      if (batch.is_action() && batch.own_triggers.empty() && batch.is_last_row() && batch.has_all_followers())
        batches.pop_back();
      fire_before_statement(*followers);
      batches.push_back(*std::move(followers));
    } else {
      finish_row(batch);
      if (!batch.is_action()) add_to_result(batch.rows[batch.turn], result);
      batch.end_turn();
    }
  }
  return result;
}

void RowMutation::write_row(Batch& batch) {
  TargetRow& row = batch.rows[batch.turn];
  batch.is_stale |= txn_.mutation_count() != batch.seen_changes;
  if (batch.is_stale && !refresh(batch, row)) return batch.end_turn();

  if (row.new_row)
    batch.table->update(row, *batch.set, batch.triggers());
  else
    batch.table->remove(row, batch.triggers());
  batch.is_stale |= batch.triggers().fire_before_rows();  // what they have changed is not known
  batch.is_written = true;
  batch.seen_changes = txn_.mutation_count();
}

// False: the row is gone.
bool RowMutation::refresh(const Batch& batch, TargetRow& row) {
  std::optional<Row> current = batch.table->read(row.key);
  if (!current) return false;
  if (std::ranges::equal(*current, row.old_row, values_identical)) return true;
  row.old_row = *std::move(current);
  if (batch.set != nullptr) row.new_row = batch.set->apply(row.old_row, queries_.context);
  return true;
}

// The rows that refer to the one whose turn it is by the next foreign key, if they have to change with it.
std::optional<RowMutation::Batch> RowMutation::take_followers(Batch& batch) {
  const TargetRow& parent = batch.rows[batch.turn];
  ReferringRows& referring = batch.table->referring_rows()[batch.next_referring++];
  const ReferentialAction action = referring.action(parent.new_row_or_null());
  if (action == ReferentialAction::Restrict) return std::nullopt;  // there are none
  if (!referring.lose_parent(parent.old_row, parent.new_row_or_null())) return std::nullopt;
  const bool waits = action == ReferentialAction::NoAction;
  std::vector<std::string> keys = referring.find(parent.old_row, waits ? 1 : SIZE_MAX);
  if (keys.empty()) return std::nullopt;
  if (waits) {
    orphans_.push_back({&referring, copy_columns(parent.old_row, referring.referred().columns)});
    return std::nullopt;
  }

  ChangedTable& child = open(referring.child());
  const bool deletes = action == ReferentialAction::Cascade && !parent.new_row;
  auto set = deletes ? nullptr : make_key_change(referring, action, parent.new_row_or_null());
  Batch followers{.table = &child, .set = set.get(), .is_stale = true};
  for (std::string& key : keys) followers.rows.push_back({std::move(key)});
  followers.own_triggers = deletes ? Triggers(queries_, child.schema(), TriggerEvent::Delete)
                                   : Triggers(queries_, child.schema(), *set);
  followers.own_set = std::move(set);
  followers.chain_length = batch.chain_length + 1;
  return followers;
}

// AFTER triggers and RETURNING see the row as those that followed it have left it.
void RowMutation::finish_row(Batch& batch) {
  TargetRow& row = batch.rows[batch.turn];
  const bool is_seen = !batch.triggers().empty() || (keeps_rows_ && !batch.is_action());
  if (is_seen && row.new_row && txn_.mutation_count() != batch.seen_changes) {
    std::string key;
    encode_row_key(*row.new_row, batch.table->schema().primary_key, key);
    if (std::optional<Row> current = batch.table->read(key)) row.new_row = std::move(current);
  }
  batch.table->finish(row, batch.triggers());
}

void RowMutation::add_to_result(TargetRow& row, MutationResult& result) const {
  ++result.count;
  if (keeps_rows_) result.rows.push_back({std::move(row.old_row), std::move(row.new_row)});
}

// Keys that may wait for the end of the statement.

void RowMutation::check_orphans() {
  for (const auto& [referring, parent] : std::exchange(orphans_, {})) {
    ChangedTable& child = open(referring->child());
    for (const std::string& key : referring->find(parent))
      if (const std::optional<Row> row = child.read(key)) child.check_parent(referring->key(), *row);
    txn_.spill_beyond();
  }
}

}  // namespace vorlane
