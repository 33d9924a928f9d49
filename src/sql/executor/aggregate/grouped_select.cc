#include "sql/executor/aggregate/grouped_select.h"

#include <algorithm>
#include <functional>
#include <memory>

#include "base/cancel.h"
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
  explicit GroupedSelect(const SelectBlock& block)
      : block_(block),
        select_(block.select),
        evaluate_(block.evaluate),
        output_(block.output),
        output_scope_(scope_of(output_)) {}

  Relation run(const std::vector<Row>& rows) {
    const Groups groups =
        group_rows(rows, group_by_keys(select_.group_by, select_.columns, evaluate_), evaluate_);
    if (groups.size() == 0) return finish({}, columns_without_groups());
    prepare();
    const auto source_row = [&](const GroupExprs& exprs, size_t group) {
      const auto numbers = groups[group];
      Row source = numbers.empty() ? Row() : rows[numbers[0]];
      source.resize(block_.row_width);
      for (const Expr& call : exprs.calls)
        source.push_back(compute_aggregate(call, rows, numbers, evaluate_));
      return source;
    };
    return finish(evaluate_groups(groups.size(), source_row), output_);
  }

  // False: the rows must be there all at once.
  bool prepare_to_add_up() {
    const auto is_wildcard = [](const SelectColumn& item) { return item.kind != SelectColumn::Expression; };
    // HAVING can spare a group the calls of the select list.
    if (select_.having || std::ranges::any_of(select_.columns, is_wildcard)) return false;
    prepare();
    all_calls_ = items_.calls;
    all_calls_.insert(all_calls_.end(), order_by_.calls.begin(), order_by_.calls.end());
    if (!std::ranges::all_of(all_calls_, RunningGroups::serves)) return false;
    keys_ = group_by_keys(select_.group_by, select_.columns, evaluate_);
    return true;
  }

  Relation add_up(const BatchProducer& produce) {
    RunningGroups running(keys_, all_calls_, evaluate_);
    as_rows(produce)([&](std::span<Row> rows) {
      running.add(rows);
      return true;
    });
    const std::vector<Row> groups = running.finish(block_.row_width);
    if (groups.empty()) return finish({}, columns_without_groups());
    const auto source_row = [&](const GroupExprs& exprs, size_t group) {
      Row source = groups[group];
      const auto results = source.begin() + static_cast<ptrdiff_t>(block_.row_width);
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
    for (size_t i = 0; i < select_.order_by.size(); ++i)
      add(order_by_, block_.order.outputs[i] ? Expr() : select_.order_by[i].expr);
  }

  void add(GroupExprs& exprs, Expr expr) {
    const size_t known_calls = exprs.calls.size();
    hoist_aggregate_calls(expr, exprs.calls, static_cast<uint32_t>(block_.row_width), evaluate_.scope);
    for (size_t i = known_calls; i < exprs.calls.size(); ++i)
      exprs.calls[i] = evaluate_.bind(std::move(exprs.calls[i]));
    exprs.exprs.push_back(evaluate_.bind(std::move(expr)));
  }

  OrderedRows evaluate_groups(size_t count, const SourceRow& source_row) {
    OrderedRows result;
    if (!select_.order_by.empty()) result.keys.emplace(block_.order.keys, count);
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
    const RowEvaluator over_output{evaluate_.context, output_scope_, evaluate_.slots};
    return is_true(over_output(having_.exprs[0], output));
  }

  void add_keys(Row values, const Row& output, SortValues& keys) const {
    const auto& named = block_.order.outputs;
    for (size_t i = 0; i < values.size(); ++i)
      keys.push_back(named[i] ? output[*named[i]] : std::move(values[i]));
  }

  Relation finish(OrderedRows result, std::vector<SourceColumn> columns) const {
    if (select_.distinct) result.remove_repeats(collations_of(output_), evaluate_.cancel());
    const RowWindow window(select_.offset, select_.limit, evaluate_.context);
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

  const SelectBlock& block_;
  const SelectStmt& select_;
  const RowEvaluator& evaluate_;
  const std::vector<SourceColumn>& output_;
  const ColumnScope output_scope_;

  GroupExprs items_, having_, order_by_;
  bool having_over_output_ = false;
  std::vector<Expr> keys_, all_calls_;  // where rows are added up
};

}  // namespace

Relation select_groups(const std::vector<Row>& rows, const SelectBlock& block) {
  return GroupedSelect(block).run(rows);
}

GroupAdder prepare_group_adder(const SelectBlock& block) {
  auto grouped = std::make_shared<GroupedSelect>(block);
  if (!grouped->prepare_to_add_up()) return nullptr;
  return [grouped = std::move(grouped)](const BatchProducer& produce) { return grouped->add_up(produce); };
}

}  // namespace vorlane
