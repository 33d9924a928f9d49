#include "sql/executor/aggregate/grouped_select.h"

#include <algorithm>
#include <functional>

#include "base/cancel.h"
#include "sql/eval/comparison.h"
#include "sql/executor/aggregate/aggregates.h"
#include "sql/executor/aggregate/groups.h"
#include "sql/executor/aggregate/running_groups.h"
#include "sql/executor/sort/ordered_rows.h"
#include "sql/planner/output_columns.h"
#include "sql/tree/walk.h"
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
  GroupedSelect(const SelectRowsContext& context, const RowEvaluator& evaluate)
      : context_(context),
        select_(context.select),
        evaluate_(evaluate),
        output_(output_columns(select_.columns, context.source_columns, evaluate.scope)),
        output_scope_(scope_of(output_)) {}

  Relation run(const std::vector<Row>& rows) {
    const Groups groups =
        group_rows(rows, group_by_keys(select_.group_by, select_.columns, evaluate_), evaluate_);
    if (groups.size() == 0) return finish({}, columns_without_groups());
    prepare();
    const auto source_row = [&](const GroupExprs& exprs, size_t group) {
      const auto numbers = groups[group];
      Row source = numbers.empty() ? Row() : rows[numbers[0]];
      source.resize(context_.row_width);
      for (const Expr& call : exprs.calls)
        source.push_back(compute_aggregate(call, rows, numbers, evaluate_));
      return source;
    };
    return finish(evaluate_groups(groups.size(), source_row), output_);
  }

  // Nothing: the rows must be there all at once.
  std::optional<Relation> run(const RowProducer& produce) {
    const auto is_wildcard = [](const SelectColumn& item) { return item.kind != SelectColumn::Expression; };
    // HAVING can spare a group the calls of the select list.
    if (select_.having || std::ranges::any_of(select_.columns, is_wildcard)) return std::nullopt;
    prepare();
    std::vector<Expr> calls = items_.calls;
    calls.insert(calls.end(), order_by_.calls.begin(), order_by_.calls.end());
    if (!std::ranges::all_of(calls, RunningGroups::serves)) return std::nullopt;

    const std::vector<Expr> keys = group_by_keys(select_.group_by, select_.columns, evaluate_);
    RunningGroups running(keys, calls, evaluate_);
    produce([&](std::span<Row> rows) {
      running.add(rows);
      return true;
    });
    const std::vector<Row> groups = running.finish(context_.row_width);
    if (groups.empty()) return finish({}, columns_without_groups());
    const auto source_row = [&](const GroupExprs& exprs, size_t group) {
      Row source = groups[group];
      const auto results = source.begin() + static_cast<ptrdiff_t>(context_.row_width);
      if (&exprs == &order_by_) source.erase(results, results + static_cast<ptrdiff_t>(items_.calls.size()));
      return source;
    };
    return finish(evaluate_groups(groups.size(), source_row), output_);
  }

 private:
  // The row over which the expressions are evaluated for a group.
  using SourceRow = std::function<Row(const GroupExprs& exprs, size_t group)>;

  void prepare() {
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
    for (const OrderByItem& item : select_.order_by) {
      references_.push_back(resolve_output_reference(item, output_scope_));
      const auto& reference = references_.back();
      const Collation collation =
          reference ? output_scope_.collation_of(*reference)
                    : effective_collation(item.expr, evaluate_.scope).value_or(Collation::Binary);
      orders_.emplace_back(item, collation);
      if (reference)
        order_by_.exprs.emplace_back();
      else
        add(order_by_, item.expr);
    }
  }

  void add(GroupExprs& exprs, Expr expr) {
    const size_t known_calls = exprs.calls.size();
    hoist_aggregate_calls(expr, exprs.calls, static_cast<uint32_t>(context_.row_width), evaluate_.scope);
    for (size_t i = known_calls; i < exprs.calls.size(); ++i) bind_names(exprs.calls[i], evaluate_.scope);
    exprs.exprs.push_back(evaluate_.bind(std::move(expr)));
  }

  OrderedRows evaluate_groups(size_t count, const SourceRow& source_row) {
    OrderedRows result;
    if (!orders_.empty()) result.keys.emplace(std::move(orders_), count);
    CancelTicker ticker(evaluate_.cancel());
    for (size_t group = 0; group < count; ++group) {
      ticker.tick();
      Row row = evaluate(items_, group, source_row);
      if (select_.having && !passes_having(group, row, source_row)) continue;
      if (result.keys) add_keys(evaluate(order_by_, group, source_row), row, *result.keys);
      result.rows.push_back(std::move(row));
    }
    return result;
  }

  Row evaluate(const GroupExprs& exprs, size_t group, const SourceRow& source_row) const {
    const Row source = source_row(exprs, group);
    Row values;
    values.reserve(exprs.exprs.size());
    for (const Expr& expr : exprs.exprs) values.push_back(evaluate_(expr, source));
    return values;
  }

  bool passes_having(size_t group, const Row& output, const SourceRow& source_row) const {
    if (!having_over_output_) return is_true(evaluate(having_, group, source_row)[0]);
    const RowEvaluator over_output{context_.statement, output_scope_, context_.slots};
    return is_true(over_output(having_.exprs[0], output));
  }

  void add_keys(Row values, const Row& output, SortValues& keys) const {
    for (size_t i = 0; i < values.size(); ++i)
      keys.push_back(references_[i] ? output[*references_[i]] : std::move(values[i]));
  }

  Relation finish(OrderedRows result, std::vector<SourceColumn> columns) const {
    if (select_.distinct) result.remove_repeats(collations_of(output_), evaluate_.cancel());
    const RowWindow window(select_.offset, select_.limit, context_.statement);
    result.sort(window.end(), evaluate_.cancel());
    window.cut(result.rows);
    return {std::move(columns), std::move(result.rows)};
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

  const SelectRowsContext& context_;
  const SelectStmt& select_;
  const RowEvaluator& evaluate_;
  const std::vector<SourceColumn> output_;
  const ColumnScope output_scope_;

  GroupExprs items_, having_, order_by_;
  bool having_over_output_ = false;
  std::vector<std::optional<uint32_t>>
      references_;  // the output column of each item of ORDER BY, if it names one
  std::vector<SortKey> orders_;
};

}  // namespace

Relation select_groups(std::vector<Row> rows, const SelectRowsContext& context,
                       const RowEvaluator& evaluate) {
  return GroupedSelect(context, evaluate).run(rows);
}

std::optional<Relation> select_groups(const RowProducer& produce, const SelectRowsContext& context,
                                      const RowEvaluator& evaluate) {
  return GroupedSelect(context, evaluate).run(produce);
}

}  // namespace vorlane
