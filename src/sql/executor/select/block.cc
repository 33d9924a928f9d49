#include "sql/executor/select/block.h"

#include <algorithm>

#include "base/cancel.h"
#include "sql/eval/eval_batch.h"
#include "sql/eval/row_evaluator.h"
#include "sql/executor/aggregate/grouped_select.h"
#include "sql/executor/select/projection.h"
#include "sql/executor/sort/ordered_rows.h"
#include "sql/executor/sort/row_set.h"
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

// A SELECT block without groups, on its way from the source's rows to its own.
class PlainSelect {
 public:
  explicit PlainSelect(const SelectBlock& block)
      : select_(block.select),
        evaluate_(block.evaluate),
        output_(block.output),
        order_(block.order),
        window_(select_.offset, select_.limit, evaluate_.context),
        projection_(select_.columns, block.columns, evaluate_) {
    for (size_t i = 0; i < select_.order_by.size(); ++i)
      keys_.push_back(order_.outputs[i] ? Expr() : evaluate_.bind(select_.order_by[i].expr));
  }

  // Keeps no more rows than it needs, and asks for no more.
  Relation run(const RowProducer& produce) const {
    if (select_.distinct) return finish(read_distinct(produce));
    const bool is_cut_early = !keys_.empty() && sorts_by_columns() && select_.limit;
    return finish(is_cut_early ? read_best(produce) : read_all(produce));
  }

 private:
  static constexpr uint64_t kManyRows = 200;

  std::vector<Row> read_all(const RowProducer& produce) const {
    std::vector<Row> rows;
    const RowSink append = append_to(rows);
    produce([&](std::span<Row> more) {
      append(more);
      return !keys_.empty() || rows.size() < window_.end();
    });
    return rows;
  }

  // Some rows, among which those of the window are.
  std::vector<Row> read_best(const RowProducer& produce) const {
    const uint64_t most = std::max(window_.end(), kManyRows);
    std::vector<Row> rows;
    std::optional<Row> last;  // of the window so far: what does not come before it cannot get in
    CancelTicker ticker(evaluate_.cancel());
    produce([&](std::span<Row> more) {
      for (Row& row : more) {
        ticker.tick();
        if (last && !comes_before(row, *last)) continue;
        rows.push_back(std::move(row));
        if (rows.size() / 2 < most) continue;
        const std::vector<uint32_t> order = sort_source(rows);
        rows = take_rows(std::move(rows), order);
        if (!rows.empty()) last = rows.back();
      }
      return true;
    });
    return rows;
  }

  bool comes_before(const Row& a, const Row& b) const {
    for (size_t i = 0; i < keys_.size(); ++i) {
      const uint32_t column = *plain_column(keys_[i]);
      if (const auto order = compare_by_key(order_.keys[i], a[column], b[column]); order != 0)
        return order < 0;
    }
    return false;
  }

  // The first of equal rows of the result, with its keys.
  OrderedRows read_distinct(const RowProducer& produce) const {
    OrderedRows result;
    if (!keys_.empty()) result.keys.emplace(order_.keys, 0);
    RowSet seen(collations_of(output_));
    Row keys, projected;
    CancelTicker ticker(evaluate_.cancel());
    produce([&](std::span<Row> more) {
      for (const Row& row : more) {
        ticker.tick();
        keys.clear();
        for (const Expr& key : keys_) keys.push_back(evaluate_(key, row));
        projection_.apply(row, projected);
        if (!seen.insert(projected)) continue;
        result.rows.push_back(std::move(projected));
        for (Value& key : keys) result.keys->push_back(std::move(key));
      }
      return true;
    });
    return result;
  }

  Relation finish(std::vector<Row> rows) const {
    if (sorts_by_output()) {
      SortValues keys = read_keys(rows);
      return finish(OrderedRows{projection_.apply(std::move(rows)), std::move(keys)});
    }
    // What OFFSET and LIMIT cut away is never projected.
    if (!keys_.empty()) {
      const std::vector<uint32_t> order = sort_source(rows);
      rows = take_rows(std::move(rows), order);
    }
    window_.cut(rows);
    return {output_, projection_.apply(std::move(rows))};
  }

  Relation finish(OrderedRows result) const {
    if (result.keys) fill_output_keys(result);
    result.sort(window_.end(), evaluate_.cancel());
    window_.cut(result.rows);
    return {output_, std::move(result.rows)};
  }

  // Whether the order can be told from the source's rows alone, and as often as one likes.
  bool sorts_by_columns() const {
    return std::ranges::all_of(keys_, [](const Expr& key) { return plain_column(key).has_value(); });
  }

  bool sorts_by_output() const {
    return std::ranges::any_of(order_.outputs, [](const auto& output) { return output.has_value(); });
  }

  // The numbers of the rows in order. Columns are read where they are, anything else is worked out first.
  std::vector<uint32_t> sort_source(const std::vector<Row>& rows) const {
    if (!sorts_by_columns()) return sorted_rows(read_keys(rows), window_.end(), evaluate_.cancel());
    std::vector<uint32_t> columns;
    for (const Expr& key : keys_) columns.push_back(*plain_column(key));
    return sorted_rows(SortView(order_.keys, rows, columns), window_.end(), evaluate_.cancel());
  }

  // The values of output columns are NULL until the rows are projected.
  SortValues read_keys(const std::vector<Row>& rows) const {
    SortValues values(order_.keys, rows.size());
    CancelTicker ticker(evaluate_.cancel());
    for (const Row& row : rows) {
      ticker.tick();
      for (const Expr& key : keys_) values.push_back(evaluate_(key, row));
    }
    return values;
  }

  void fill_output_keys(OrderedRows& result) const {
    for (size_t row = 0; row < result.rows.size(); ++row)
      for (size_t i = 0; i < keys_.size(); ++i)
        if (order_.outputs[i]) result.keys->of_row(row)[i] = result.rows[row][*order_.outputs[i]];
  }

  const SelectStmt& select_;
  const RowEvaluator& evaluate_;
  const std::vector<SourceColumn>& output_;
  const OrderKeys& order_;
  const RowWindow window_;
  const Projection projection_;
  std::vector<Expr>
      keys_;  // what each item of ORDER BY reads from a source row; NULL when it names an output
};

}  // namespace

RowWindow::RowWindow(const std::optional<Expr>& offset_expr, const std::optional<Expr>& limit_expr,
                     const StatementContext& context)
    : offset(row_count(offset_expr, 0, context)), limit(row_count(limit_expr, UINT64_MAX, context)) {}

void RowWindow::cut(std::vector<Row>& rows) const {
  rows.erase(rows.begin(), rows.begin() + static_cast<ptrdiff_t>(std::min<uint64_t>(offset, rows.size())));
  if (rows.size() > limit) rows.resize(limit);
}

std::span<Row> keep_rows(std::span<Row> rows, const Expr& condition, const RowEvaluator& evaluate) {
  CancelTicker ticker(evaluate.cancel());
  size_t kept = 0;
  for (Row& row : rows) {
    ticker.tick();
    if (is_true(evaluate(condition, row))) std::swap(row, rows[kept++]);
  }
  return rows.first(kept);
}

void filter_rows(ColumnRows& rows, const Expr& condition, const RowEvaluator& evaluate) {
  const Expr bound = evaluate.bind(condition);
  BatchFilter filter(bound, evaluate);
  ColumnRows passed(rows.width());
  rows.hand_to([&](Batch& batch) { return filter.pass(batch, append_to(passed)); });
  rows = std::move(passed);
}

bool is_grouped(const SelectStmt& select) {
  if (!select.group_by.empty() || select.having) return true;
  const auto aggregates = [](const auto& item) { return expr_contains_aggregate(item.expr); };
  return std::any_of(select.columns.begin(), select.columns.end(), aggregates) ||
         std::any_of(select.order_by.begin(), select.order_by.end(), aggregates);
}

bool has_fixed_window(const SelectStmt& select) {
  return (!select.offset || expr_is_stable(*select.offset)) &&
         (!select.limit || expr_is_stable(*select.limit));
}

struct SelectBlock::Steps {
  explicit Steps(const SelectStmt& select)
      : has_windows(count_window_calls(select) > 0), has_groups(is_grouped(select)) {}

  const bool has_windows;
  const bool has_groups;
  // Each is made when a run comes to it first.
  std::optional<PlainSelect> plain;
  std::optional<GroupAdder> adder;
};

SelectBlock::SelectBlock(const SelectStmt& select, const std::vector<SourceColumn>& columns,
                         const RowEvaluator& evaluate, size_t row_width)
    : select(select),
      columns(columns),
      evaluate(evaluate),
      row_width(row_width),
      output(output_columns(select.columns, columns, evaluate.scope)),
      order(select.order_by, output, evaluate.scope),
      steps_(std::make_unique<Steps>(select)) {}

SelectBlock::~SelectBlock() = default;

Relation SelectBlock::run(const BatchProducer& produce) const { return run_after_where(filter(produce)); }

BatchProducer SelectBlock::filter(BatchProducer produce) const {
  if (!select.where_clause) return produce;
  return [this, produce = std::move(produce)](const BatchSink& sink) {
    const Expr condition = evaluate.bind(*select.where_clause);
    BatchFilter filter(condition, evaluate);
    produce([&](Batch& batch) { return filter.pass(batch, sink); });
  };
}

BatchProducer SelectBlock::project(BatchProducer produce) const {
  return [this, produce = std::move(produce)](const BatchSink& sink) {
    const Projection projection(select.columns, columns, evaluate);
    CancelTicker ticker(evaluate.cancel());
    Row projected;
    as_rows(produce)([&](std::span<Row> rows) {
      for (Row& row : rows) {
        ticker.tick();
        projection.apply(row, projected);
        std::swap(row, projected);
      }
      return as_row_sink(sink)(rows);
    });
  };
}

Relation SelectBlock::run_after_where(const BatchProducer& produce) const {
  poll_cancel(evaluate.cancel());
  if (!steps_->has_windows && !steps_->has_groups) {
    if (!steps_->plain) steps_->plain.emplace(*this);
    return steps_->plain->run(as_rows(produce));
  }
  if (auto added_up = add_up(produce)) return *std::move(added_up);
  std::vector<Row> rows;
  as_rows(produce)(append_to(rows));
  return steps_->has_windows ? select_windows(std::move(rows), *this) : select_groups(rows, *this);
}

std::optional<Relation> SelectBlock::add_up(const BatchProducer& produce) const {
  if (!steps_->has_groups || steps_->has_windows) return std::nullopt;
  if (!steps_->adder) steps_->adder = prepare_group_adder(*this);
  if (*steps_->adder == nullptr) return std::nullopt;
  return (*steps_->adder)(produce);
}

}  // namespace vorlane
