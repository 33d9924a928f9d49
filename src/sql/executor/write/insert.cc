#include "sql/executor/write/insert.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "sql/executor/query.h"
#include "sql/executor/subquery/subquery_slots.h"
#include "sql/executor/write/foreign_key_check.h"
#include "sql/executor/write/insert_row.h"
#include "sql/executor/write/on_conflict.h"
#include "sql/executor/write/row_constraints.h"
#include "sql/executor/write/targets.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// One INSERT under way.
class Insertion {
 public:
  Insertion(WriteTxn& txn, const Catalog& catalog, const TableSchema& table, const InsertStmt& insert,
            const StatementContext& context)
      : table_(table),
        insert_(insert),
        context_(context),
        plan_(plan_insert(table, insert)),
        builder_(table, plan_, context),
        constraints_(RowConstraints::of(table)),
        foreign_keys_(foreign_key_checks(txn, catalog, table, context)),
        rows_(txn, table, context),
        row_(table.columns.size()) {
    if (!insert.on_conflict) return;
    conflicts_.emplace(txn, catalog, table, *insert.on_conflict, context);
    if (insert.returning) conflicts_->keep_rows();
  }

  // How many values make a row.
  size_t width() const noexcept { return plan_.targets.size(); }

  // The values are expressions, or those of a query, which are moved away.
  template <class Source>
  void insert(std::span<Source> values) {
    poll_cancel(context_.cancel);
    builder_.build(values, row_);
    constraints_.check_new_row(row_, context_);
    for (ForeignKeyCheck& key : foreign_keys_) key.check_row(row_);
    if (!conflicts_ || !handle_conflict()) store();
  }

  ExecutionResult finish() {
    if (conflicts_) conflicts_->finish();
    return make_result(table_, insert_.returning, result_, context_);
  }

 private:
  bool handle_conflict() {
    std::optional<MutationResult> handled = conflicts_->handle(rows_, row_);
    if (!handled) return false;
    result_.count += handled->count;
    std::ranges::move(handled->rows, std::back_inserter(result_.rows));
    return true;
  }

  void store() {
    rows_.insert(row_);
    ++result_.count;
    if (!insert_.returning) return;
    builder_.complete(row_);
    result_.rows.push_back({std::nullopt, row_});
  }

  const TableSchema& table_;
  const InsertStmt& insert_;
  const StatementContext& context_;

  const InsertPlan plan_;
  const RowBuilder builder_;
  const RowConstraints& constraints_;
  std::vector<ForeignKeyCheck> foreign_keys_;
  TableRows rows_;
  std::optional<ConflictHandler> conflicts_;

  Row row_;  // the new one
  MutationResult result_;
};

// The rows of VALUES with the results of their subqueries, which see nothing of what the statement inserts.
std::vector<std::vector<Expr>> run_subqueries(const QueryContext& queries,
                                              std::vector<std::vector<Expr>> rows) {
  const auto run = [&](Expr& value) {
    if (expr_has_subquery(value)) value = evaluate_subqueries(queries, std::move(value));
  };
  for_each_child(rows, run);
  return rows;
}

}  // namespace

ExecutionResult execute_insert(WriteTxn& txn, const Catalog& catalog, const InsertStmt& insert,
                               const StatementContext& context, const CteMap& ctes) {
  const TablePtr table = find_target_table(catalog, insert.table);
  Insertion insertion(txn, catalog, *table, insert, context);
  const QueryContext queries{txn, catalog, context, ctes};
  if (const auto* rows = std::get_if<std::vector<std::vector<Expr>>>(&insert.source)) {
    std::vector<std::vector<Expr>> known;
    if (any_child(*rows, expr_has_subquery)) rows = &(known = run_subqueries(queries, *rows));
    for (const std::vector<Expr>& values : *rows) insertion.insert(std::span(values));
    return insertion.finish();
  }

  // The whole source comes first: it may be the table itself.
  QueryResult source = execute_query(queries, std::get<SelectQuery>(insert.source));
  if (source.columns.size() != insertion.width())
    throw SqlError(SqlError::InvalidValue,
                   fmt::format("INSERT ... SELECT column count mismatch: expected {}, got {}",
                               insertion.width(), source.columns.size()));
  for (Row& values : source.rows) insertion.insert(std::span(values));
  return insertion.finish();
}

}  // namespace vorlane
