#include "sql/executor/aggregate/grouped_select.h"

#include <algorithm>

#include "base/cancel.h"
#include "sql/eval/comparison.h"
#include "sql/executor/aggregate/aggregates.h"
#include "sql/executor/aggregate/groups.h"
#include "sql/executor/sort/ordered_rows.h"
#include "sql/parser/walk.h"
#include "sql/planner/output_columns.h"
#include "sql/value/compare.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// Expressions over a group: their aggregate calls are computed first, and then they are evaluated over the
// group's first row with the results behind it.
struct GroupExprs {
  std::vector<Expr> exprs;
  std::vector<Expr> calls;
};

bool is_unknown_column(const Expr& expr, const ColumnScope& scope) {
  if (const auto* column = expr.as<ColumnExpr>()) return scope.find(column->name) == ColumnScope::kMissing;
  const auto* column = expr.as<QualifiedColumnExpr>();
  return column != nullptr && scope.find_qualified(column->table, column->column) == ColumnScope::kMissing;
}

bool has_unknown_column(const Expr& expr, const ColumnScope& scope) {
  return is_unknown_column(expr, scope) ||
         any_child(expr, [&](const Expr& child) { return has_unknown_column(child, scope); });
}

class GroupedSelect {
 public:
  GroupedSelect(const std::vector<Row>& rows, const SelectRowsContext& context, const RowEvaluator& evaluate)
      : rows_(rows),
        context_(context),
        select_(context.select),
        evaluate_(evaluate),
        output_(output_columns(select_.columns, context.source_columns, evaluate.scope)),
        output_scope_(scope_of(output_)) {}

  Relation run() {
    const Groups groups =
        group_rows(rows_, group_by_keys(select_.group_by, select_.columns, evaluate_), evaluate_);
    OrderedRows result;
    if (groups.size() > 0) {
      prepare(groups.size());
      result = evaluate_groups(groups);
    }
    if (select_.distinct) result.remove_repeats(collations_of(output_), evaluate_.cancel());
    const RowWindow window(select_.offset, select_.limit, context_.statement);
    result.sort(window.end(), evaluate_.cancel());
    window.cut(result.rows);
    return {groups.size() > 0 ? output_ : columns_without_groups(), std::move(result.rows)};
  }

 private:
  void prepare(size_t groups) {
    for (const SelectColumn& column : select_.columns) {
      if (column.kind != SelectColumn::Expression)
        throw SqlError(SqlError::Unsupported, "SELECT * with GROUP BY");
      add(items_, column.expr);
    }
    if (select_.having) {
      // A HAVING that names what only the select list knows is read over the select list's values.
      having_over_output_ = has_unknown_column(*select_.having, evaluate_.scope);
      if (having_over_output_)
        having_.exprs.push_back(*select_.having);
      else
        add(having_, *select_.having);
    }
    std::vector<SortKey> orders;
    for (const OrderByItem& item : select_.order_by) {
      references_.push_back(resolve_output_reference(item, output_scope_));
      const auto& reference = references_.back();
      const Collation collation =
          reference ? output_scope_.collation_of(*reference)
                    : effective_collation(item.expr, evaluate_.scope).value_or(Collation::Binary);
      orders.emplace_back(item, collation);
      if (reference)
        order_by_.exprs.emplace_back();
      else
        add(order_by_, item.expr);
    }
    if (!orders.empty()) keys_.emplace(std::move(orders), groups);
  }

  void add(GroupExprs& exprs, Expr expr) {
    const size_t known_calls = exprs.calls.size();
    hoist_aggregate_calls(expr, exprs.calls, static_cast<uint32_t>(context_.row_width), evaluate_.scope);
    for (size_t i = known_calls; i < exprs.calls.size(); ++i) bind_names(exprs.calls[i], evaluate_.scope);
    exprs.exprs.push_back(evaluate_.bind(std::move(expr)));
  }

  OrderedRows evaluate_groups(const Groups& groups) {
    std::vector<Row> output;
    CancelTicker ticker(evaluate_.cancel());
    for (size_t i = 0; i < groups.size(); ++i) {
      ticker.tick();
      const auto group = groups[i];
      Row row = evaluate_group(items_, group);
      if (select_.having && !passes_having(group, row)) continue;
      if (keys_) add_keys(group, row);
      output.push_back(std::move(row));
    }
    return {std::move(output), std::move(keys_)};
  }

  Row evaluate_group(const GroupExprs& exprs, std::span<const uint32_t> group) const {
    Row source = group.empty() ? Row(context_.row_width) : rows_[group[0]];
    source.resize(context_.row_width);
    for (const Expr& call : exprs.calls) source.push_back(compute_aggregate(call, rows_, group, evaluate_));
    Row values;
    values.reserve(exprs.exprs.size());
    for (const Expr& expr : exprs.exprs) values.push_back(evaluate_(expr, source));
    return values;
  }

  bool passes_having(std::span<const uint32_t> group, const Row& output) const {
    if (!having_over_output_) return is_true(evaluate_group(having_, group)[0]);
    const RowEvaluator over_output{context_.statement, output_scope_, context_.slots};
    return is_true(over_output(having_.exprs[0], output));
  }

  void add_keys(std::span<const uint32_t> group, const Row& output) {
    Row values = evaluate_group(order_by_, group);
    for (size_t i = 0; i < values.size(); ++i)
      keys_->push_back(references_[i] ? output[*references_[i]] : std::move(values[i]));
  }

  // A wildcard is refused as soon as there is a group. Until then it is one column, named as it is written.
  std::vector<SourceColumn> columns_without_groups() const {
    constexpr const char* kWildcards[] = {"*", "old.*", "new.*"};
    std::vector<SourceColumn> columns;
    for (const SelectColumn& column : select_.columns)
      columns.push_back(
          {column.kind == SelectColumn::Expression ? output_name(column) : kWildcards[column.kind]});
    return columns;
  }

  const std::vector<Row>& rows_;
  const SelectRowsContext& context_;
  const SelectStmt& select_;
  const RowEvaluator& evaluate_;
  const std::vector<SourceColumn> output_;
  const ColumnScope output_scope_;

  GroupExprs items_, having_, order_by_;
  bool having_over_output_ = false;
  std::vector<std::optional<uint32_t>>
      references_;  // the output column of each item of ORDER BY, if it names one
  std::optional<SortValues> keys_;
};

}  // namespace

Relation select_groups(std::vector<Row> rows, const SelectRowsContext& context,
                       const RowEvaluator& evaluate) {
  return GroupedSelect(rows, context, evaluate).run();
}

}  // namespace vorlane
