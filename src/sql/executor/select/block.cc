#include "sql/executor/select/block.h"

#include <algorithm>

#include "base/cancel.h"
#include "sql/eval/comparison.h"
#include "sql/executor/aggregate/grouped_select.h"
#include "sql/executor/row_evaluator.h"
#include "sql/executor/select/projection.h"
#include "sql/executor/sort/ordered_rows.h"
#include "sql/executor/window/select_windows.h"
#include "sql/planner/constant_values.h"
#include "sql/planner/output_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

uint64_t row_count(const std::optional<Expr>& expr, uint64_t none, const StatementContext& context) {
  if (!expr) return none;
  return static_cast<uint64_t>(std::max<int64_t>(eval_const_integer(*expr, context), 0));
}

bool is_grouped(const SelectStmt& select) {
  if (!select.group_by.empty() || select.having) return true;
  const auto aggregates = [](const auto& item) { return expr_contains_aggregate(item.expr); };
  return std::any_of(select.columns.begin(), select.columns.end(), aggregates) ||
         std::any_of(select.order_by.begin(), select.order_by.end(), aggregates);
}

// A SELECT block without groups, on its way from the source's rows to its own.
class PlainSelect {
 public:
  PlainSelect(const SelectRowsContext& context, const RowEvaluator& evaluate)
      : select_(context.select),
        evaluate_(evaluate),
        output_(output_columns(select_.columns, context.source_columns, evaluate.scope)),
        window_(select_.offset, select_.limit, context.statement),
        projection_(select_.columns, context.source_columns, evaluate) {
    if (select_.order_by.empty()) return;
    const ColumnScope output_scope = scope_of(output_);
    for (const OrderByItem& item : select_.order_by) {
      const auto output = resolve_output_reference(item, output_scope);
      const Collation collation =
          output ? output_scope.collation_of(*output)
                 : effective_collation(item.expr, evaluate.scope).value_or(Collation::Binary);
      keys_.push_back({SortKey(item, collation), output, output ? Expr() : evaluate.bind(item.expr)});
    }
  }

  // Keeps no more rows than it needs, and asks for no more.
  Relation run(const RowProducer& produce) const {
    const bool wants_first = !select_.distinct && keys_.empty();
    const bool can_drop = !select_.distinct && !keys_.empty() && sorts_by_columns();
    const uint64_t most = std::max(window_.end(), kManyRows);
    std::vector<Row> rows;
    const RowSink append = append_to(rows);
    produce([&](std::span<Row> more) {
      append(more);
      if (can_drop && rows.size() / 2 >= most) rows = take_rows(std::move(rows), sort_source(rows));
      return !wants_first || rows.size() < window_.end();
    });
    return run(std::move(rows));
  }

  Relation run(std::vector<Row> rows) const {
    if (!select_.distinct && !sorts_by_output()) {
      // What OFFSET and LIMIT cut away is never projected.
      if (!keys_.empty()) {
        const std::vector<uint32_t> order = sort_source(rows);
        rows = take_rows(std::move(rows), order);
      }
      window_.cut(rows);
      return {output_, projection_.apply(std::move(rows))};
    }
    OrderedRows result{std::move(rows), {}};
    if (!keys_.empty()) result.keys = read_keys(result.rows);
    result.rows = projection_.apply(std::move(result.rows));
    if (result.keys) fill_output_keys(result);
    if (select_.distinct) result.remove_repeats(collations_of(output_), evaluate_.cancel());
    result.sort(window_.end(), evaluate_.cancel());
    window_.cut(result.rows);
    return {output_, std::move(result.rows)};
  }

 private:
  struct Key {
    SortKey order;
    std::optional<uint32_t> output;  // the output column that it names
    Expr expr;                       // else what is read from the source row
  };

  static constexpr uint64_t kManyRows = 5000;

  // Whether the order can be told from the source's rows alone, and as often as one likes.
  bool sorts_by_columns() const {
    return std::ranges::all_of(keys_, [](const Key& key) { return plain_column(key.expr).has_value(); });
  }

  bool sorts_by_output() const {
    return std::any_of(keys_.begin(), keys_.end(), [](const Key& key) { return key.output.has_value(); });
  }

  std::vector<SortKey> orders() const {
    std::vector<SortKey> orders;
    for (const Key& key : keys_) orders.push_back(key.order);
    return orders;
  }

  // The numbers of the rows in order. Columns are read where they are, anything else is worked out first.
  std::vector<uint32_t> sort_source(const std::vector<Row>& rows) const {
    if (!sorts_by_columns()) return sorted_rows(read_keys(rows), window_.end(), evaluate_.cancel());
    std::vector<uint32_t> columns;
    for (const Key& key : keys_) columns.push_back(*plain_column(key.expr));
    return sorted_rows(SortView(orders(), rows, columns), window_.end(), evaluate_.cancel());
  }

  // The values of output columns are NULL until the rows are projected.
  SortValues read_keys(const std::vector<Row>& rows) const {
    SortValues values(orders(), rows.size());
    CancelTicker ticker(evaluate_.cancel());
    for (const Row& row : rows) {
      ticker.tick();
      for (const Key& key : keys_) values.push_back(evaluate_(key.expr, row));
    }
    return values;
  }

  void fill_output_keys(OrderedRows& result) const {
    for (size_t row = 0; row < result.rows.size(); ++row)
      for (size_t i = 0; i < keys_.size(); ++i)
        if (keys_[i].output) result.keys->of_row(row)[i] = result.rows[row][*keys_[i].output];
  }

  const SelectStmt& select_;
  const RowEvaluator& evaluate_;
  const std::vector<SourceColumn> output_;
  const RowWindow window_;
  const Projection projection_;
  std::vector<Key> keys_;
};

// The scope of the source columns, in `made` when nobody has made it yet.
const ColumnScope& scope_for(const SelectRowsContext& context, std::optional<ColumnScope>& made) {
  return context.scope != nullptr ? *context.scope : made.emplace(scope_of(context.source_columns));
}

// Moves the rows for which the condition is true to the front.
std::span<Row> keep_rows(std::span<Row> rows, const Expr& condition, const RowEvaluator& evaluate) {
  size_t kept = 0;
  for (Row& row : rows)
    if (is_true(evaluate(condition, row))) std::swap(row, rows[kept++]);
  return rows.first(kept);
}

// A position beyond the select list is an error even where there is no row.
void check_order_positions(const SelectRowsContext& context, const ColumnScope& scope) {
  const ColumnScope output = scope_of(output_columns(context.select.columns, context.source_columns, scope));
  for (const OrderByItem& item : context.select.order_by)
    if (item.output_ordinal) resolve_output_reference(item, output);
}

}  // namespace

RowWindow::RowWindow(const std::optional<Expr>& offset_expr, const std::optional<Expr>& limit_expr,
                     const StatementContext& context)
    : offset(row_count(offset_expr, 0, context)), limit(row_count(limit_expr, UINT64_MAX, context)) {}

void RowWindow::cut(std::vector<Row>& rows) const {
  rows.erase(rows.begin(), rows.begin() + static_cast<ptrdiff_t>(std::min<uint64_t>(offset, rows.size())));
  if (rows.size() > limit) rows.resize(limit);
}

void filter_rows(std::vector<Row>& rows, const Expr& condition, const RowEvaluator& evaluate) {
  const Expr bound = evaluate.bind(condition);
  CancelTicker ticker(evaluate.cancel());
  std::erase_if(rows, [&](const Row& row) {
    ticker.tick();
    return !is_true(evaluate(bound, row));
  });
}

Relation process_select_rows(std::vector<Row> rows, const SelectRowsContext& context) {
  std::optional<ColumnScope> made;
  const ColumnScope& scope = scope_for(context, made);
  const RowEvaluator evaluate{context.statement, scope, context.slots};
  poll_cancel(evaluate.cancel());
  if (!context.select.order_by.empty()) check_order_positions(context, scope);
  if (!context.where_applied && context.select.where_clause)
    filter_rows(rows, *context.select.where_clause, evaluate);
  if (count_window_calls(context.select) > 0) return select_windows(std::move(rows), context, evaluate);
  if (is_grouped(context.select)) return select_groups(std::move(rows), context, evaluate);
  return PlainSelect(context, evaluate).run(std::move(rows));
}

std::optional<Relation> add_up_select_rows(const RowProducer& produce, const SelectRowsContext& context) {
  if (!is_grouped(context.select) || count_window_calls(context.select) > 0) return std::nullopt;
  std::optional<ColumnScope> made;
  const RowEvaluator evaluate{context.statement, scope_for(context, made), context.slots};
  if (!context.select.order_by.empty()) check_order_positions(context, evaluate.scope);
  return select_groups(produce, context, evaluate);
}

Relation process_select_rows(const RowProducer& produce, const SelectRowsContext& context) {
  const std::optional<Expr>& where = context.select.where_clause;
  if (!context.where_applied && where) {
    std::optional<ColumnScope> made;
    SelectRowsContext passing = context;
    passing.where_applied = true;
    passing.scope = &scope_for(context, made);
    if (!context.select.order_by.empty()) check_order_positions(context, *passing.scope);
    const RowEvaluator evaluate{context.statement, *passing.scope, context.slots};
    const Expr condition = evaluate.bind(*where);
    const auto produce_passing = [&](const RowSink& sink) {
      produce([&](std::span<Row> rows) { return sink(keep_rows(rows, condition, evaluate)); });
    };
    return process_select_rows(produce_passing, passing);
  }
  if (auto added_up = add_up_select_rows(produce, context)) return *std::move(added_up);
  if (is_grouped(context.select) || count_window_calls(context.select) > 0) {
    std::vector<Row> rows;
    produce(append_to(rows));
    return process_select_rows(std::move(rows), context);
  }
  std::optional<ColumnScope> made;
  const RowEvaluator evaluate{context.statement, scope_for(context, made), context.slots};
  if (!context.select.order_by.empty()) check_order_positions(context, evaluate.scope);
  return PlainSelect(context, evaluate).run(produce);
}

}  // namespace vorlane
