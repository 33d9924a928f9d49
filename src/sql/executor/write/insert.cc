#include "sql/executor/write/insert.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "sql/executor/query.h"
#include "sql/executor/subquery/subquery_slots.h"
#include "sql/executor/write/insert_row.h"
#include "sql/executor/write/on_conflict.h"
#include "sql/executor/write/targets.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// One INSERT under way.
class Insertion {
 public:
  Insertion(const QueryContext& queries, const InsertPlan& plan)
      : plan_(plan),
        context_(queries.context),
        builder_(plan, context_),
        table_(queries, *plan.table),
        row_(plan.table->columns.size()) {
    if (!plan.on_conflict) return;
    conflicts_.emplace(queries, table_, *plan.on_conflict);
    if (plan.returning) conflicts_->keep_rows();
  }

  // The values are expressions, or those of a query, which are moved away.
  template <class Source>
  void insert(std::span<Source> values) {
    poll_cancel(context_.cancel);
    builder_.build(values, row_);
    if (!conflicts_)
      table_.insert(row_);
    else if (std::optional<MutationResult> instead = conflicts_->insert(row_))
      return add_to_result(*std::move(instead));
    ++result_.count;
    if (plan_.returning) result_.rows.push_back({std::nullopt, row_});
  }

  Outcome finish() {
    if (conflicts_) conflicts_->finish();
    return make_outcome(result_, plan_.returning, context_);
  }

 private:
  void add_to_result(MutationResult updated) {
    result_.count += updated.count;
    std::ranges::move(updated.rows, std::back_inserter(result_.rows));
  }

  const InsertPlan& plan_;
  const StatementContext& context_;
  const RowBuilder builder_;
  ChangedTable table_;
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

Outcome execute_insert(const QueryContext& queries, const InsertStmt& insert) {
  return run_insert(queries, insert, plan_insert(find_target_table(queries.catalog, insert.table), insert));
}

Outcome run_insert(const QueryContext& queries, const InsertStmt& insert, const InsertPlan& plan) {
  Insertion insertion(queries, plan);
  if (const auto* rows = std::get_if<std::vector<std::vector<Expr>>>(&insert.source)) {
    std::vector<std::vector<Expr>> known;
    if (any_child(*rows, expr_has_subquery)) rows = &(known = run_subqueries(queries, *rows));
    for (const std::vector<Expr>& values : *rows) insertion.insert(std::span(values));
    return insertion.finish();
  }

  // The whole source comes first: it may be the table itself.
  Relation source = run_query(queries, std::get<SelectQuery>(insert.source));
  if (source.columns.size() != plan.targets.size())
    throw SqlError(SqlError::InvalidValue,
                   fmt::format("INSERT ... SELECT column count mismatch: expected {}, got {}",
                               plan.targets.size(), source.columns.size()));
  for (Row& values : source.rows) insertion.insert(std::span(values));
  return insertion.finish();
}

}  // namespace vorlane
