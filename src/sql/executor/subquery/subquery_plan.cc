#include "sql/executor/subquery/subquery_plan.h"

#include <algorithm>
#include <utility>

#include "base/cancel.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/execute_select.h"
#include "sql/executor/select/select_from_table.h"
#include "sql/executor/select/source_name.h"
#include "sql/executor/subquery/kept_source.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/planner/table_select.h"
#include "sql/tree/walk.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

constexpr int kFewRuns = 8;  // for these, reading and keeping all rows does not pay

constexpr const char* kKeptName = "__vorlane_kept";  // no name in a statement is like it

bool is_wildcard_or_literal(const SelectColumn& column) {
  return column.kind != SelectColumn::Expression || column.expr.as<LiteralExpr>();
}

// Whether a simple block has a row as soon as its WHERE lets one of its source pass.
bool only_filters(const SelectStmt& block) {
  const auto* limit = block.limit ? block.limit->as<LiteralExpr>() : nullptr;
  const bool has_room = !block.limit || (limit != nullptr && limit->value.tag() == ValueTag::Integer &&
                                         limit->value.as_integer() > 0);
  return has_room && !block.offset && block.group_by.empty() && !block.having && block.order_by.empty() &&
         std::ranges::all_of(block.columns, is_wildcard_or_literal);
}

size_t count_references(const std::optional<Expr>& condition, const OuterReferences& references) {
  size_t count = 0;
  any_expr(condition, [&](const Expr& node) {
    count += references.find(node).has_value();
    return false;
  });
  return count;
}

}  // namespace

SubqueryPlan::SubqueryPlan(const QueryContext& queries, SelectStmt& subquery, OuterReferences& references)
    : queries_(queries), subquery_(subquery), references_(references) {}

SubqueryPlan::~SubqueryPlan() = default;

void SubqueryPlan::set_row(std::span<const Value> row) {
  references_.run_constants(queries_);
  references_.assign(row);
  references_.read(row, values_);
  // A NULL says nothing about how the others would be found.
  if (runs_ < kFewRuns && std::ranges::none_of(values_, &Value::is_null) && ++runs_ == kFewRuns)
    keep_source();
  if (kept_ != nullptr) candidates_ = kept_->find(values_);
}

// Not before the first run: by then the subqueries that are the same for all rows have become constants.
void SubqueryPlan::plan() {
  if (std::exchange(is_planned_, true)) return;
  is_simple_ = is_simple_block(subquery_);
  only_where_varies_ = count_references(subquery_.where_clause, references_) == references_.size() &&
                       has_fixed_window(subquery_);
  if (is_simple_ && subquery_.from.is_named()) table_ = find_source_table(queries_, subquery_.from.name);
}

void SubqueryPlan::keep_source() {
  kept_ = KeptSource::make(queries_, subquery_, references_);
  if (kept_ == nullptr) return;
  after_where_.reset();
  table_ = nullptr;
  subquery_.from = {.name = kKeptName, .alias = kept_->qualifier};
}

Relation SubqueryPlan::run() {
  check_stack();
  plan();
  if (!only_where_varies_) after_where_.reset();
  if (kept_ != nullptr) return is_simple_ ? select_from_kept_rows() : join_kept_rows();
  if (table_ == nullptr) return execute_select(queries_, subquery_);
  if (select_ == nullptr || !only_where_varies_)
    select_ = std::make_unique<TableSelect>(*table_, subquery_, SuppliedRows::of(queries_.context));
  return select_from_table(queries_.txn, *select_, queries_.context);
}

bool SubqueryPlan::has_row() {
  plan();
  if (table_ == nullptr || !only_filters(subquery_)) return !run().rows.empty();
  if (search_ == nullptr) {
    WantedRows wanted{.where = subquery_.where_clause ? &*subquery_.where_clause : nullptr,
                      .columns = std::vector<ColumnPosition>()};
    search_ = std::make_unique<TableRead>(*table_, std::move(wanted), SuppliedRows::of(queries_.context));
  }
  return TableScan(queries_.txn, *search_, queries_.context).next();
}

// WHERE is tested where the rows lie, and only those that pass are copied.
Relation SubqueryPlan::select_from_kept_rows() {
  if (!after_where_) after_where_.emplace(subquery_, kept_->columns, kept_->scope, queries_.context);
  const RowEvaluator& evaluate = after_where_->evaluate;
  const Expr condition = evaluate.bind(*subquery_.where_clause);
  CancelTicker ticker(queries_.cancel());
  passed_.clear();
  for (const uint32_t number : candidates_) {
    ticker.tick();
    if (is_true(evaluate(condition, (*kept_)[number]))) passed_.push_back(number);
  }
  return after_where_->run_after_where([this](const BatchSink& sink) {
    const RowSink row_sink = as_row_sink(sink);
    RowBatch batch(row_sink);
    for (const uint32_t number : passed_) {
      const auto row = (*kept_)[number];
      batch.next().assign(row.begin(), row.end());
    }
    batch.flush();
  });
}

// The block runs as any other, over those rows of its first source that can match.
Relation SubqueryPlan::join_kept_rows() {
  Relation matching(kept_->columns);
  for (const uint32_t number : candidates_) {
    const auto row = (*kept_)[number];
    Row values(row.begin(), row.end());
    matching.rows.append_row(values);
  }
  QueryContext queries = queries_;
  queries.ctes.add(kKeptName, std::make_shared<const Relation>(std::move(matching)));
  return execute_select(queries, subquery_);
}

}  // namespace vorlane
