#include "sql/executor/window/windows.h"

#include <algorithm>
#include <optional>

#include "base/cancel.h"
#include "base/huge_pages.h"
#include "sql/eval/comparison.h"
#include "sql/executor/select/projection.h"
#include "sql/executor/window/functions.h"
#include "sql/executor/window/sorted_window.h"

namespace vorlane {
namespace {

// A call of a window function, checked. What it reads are inputs of its `Windows`.
struct PlannedWindow {
  const WindowFunction& function;
  Frame frame;
  WindowOrder order;
  std::vector<uint32_t> arguments;
  Collation collation;  // of the first one
};

// Its results, in the order of the rows.
ColumnBuffer run_call(const PlannedWindow& call, const SortedWindow& window, const ColumnRows& rows,
                      CancelTicker& ticker) {
  std::vector<Column> arguments;
  for (const uint32_t input : call.arguments) arguments.push_back(rows.column(input));
  ColumnBuffer column;
  std::vector<Value> results;
  int64_t* numbers = nullptr;
  if (call.function.gives_numbers) {
    numbers = column.make_numbers(ValueTag::Integer, rows.size());
  } else {
    reserve_huge_pages(results, rows.size());
    results.resize(rows.size());
  }
  for (size_t i = 0; i < window.partitions(); ++i)
    call.function.compute({.rows = window.partition(i),
                           .changes = window.changes(i),
                           .has_order = call.order.has_order_by(),
                           .arguments = arguments,
                           .collation = call.collation,
                           .frame = call.frame,
                           .results = results,
                           .numbers = numbers,
                           .ticker = ticker});
  for (Value& result : results) {
    ticker.tick();
    column.push_back(std::move(result));
  }
  return column;
}

// The window calls of a block, which run over the same rows.
class Windows {
 public:
  Windows(std::span<const WindowItem> calls, size_t row_width, const RowEvaluator& evaluate)
      : row_width_(row_width), evaluate_(evaluate) {
    for (uint32_t position = 0; position < row_width; ++position) inputs_.push_back(InputRefExpr{position});
    for (const WindowItem& call : calls) add(call);
  }

  ColumnRows run(const BatchProducer& produce) const {
    ColumnRows rows(inputs_.size());
    Projection inputs(inputs_, evaluate_);
    produce([&](Batch& batch) { return inputs.pass(batch, append_to(rows)); });

    std::vector<ColumnBuffer> results = run_calls(rows);
    rows.narrow(row_width_);
    for (ColumnBuffer& result : results) rows.add_column(std::move(result));
    return rows;
  }

 private:
  void add(const WindowItem& item) {
    const WindowCall& call = item.call;
    const WindowFunction& function = find_window_function(call.name, call.args.size());
    PlannedWindow planned{.function = function,
                          .frame = find_frame(call.spec, function.reads_frame, evaluate_.context),
                          .order = order_of(call.spec),
                          .arguments = {},
                          .collation = item.collation};
    for (const Expr& argument : call.args) planned.arguments.push_back(column_of(argument));
    calls_.push_back(std::move(planned));
  }

  WindowOrder order_of(const WindowSpec& spec) {
    WindowOrder order{.partition_keys = spec.partition_by.size()};
    const auto add = [&](const OrderByItem& item) {
      const Collation collation = effective_collation(item.expr, evaluate_.scope).value_or(Collation::Binary);
      order.keys.push_back({column_of(item.expr), {item, collation}});
    };
    for (const Expr& expr : spec.partition_by) add({.expr = expr});
    for (const OrderByItem& item : spec.order_by) add(item);
    return order;
  }

  // Each computed expression gets a column of its own, even when there is an equal one: its value may come
  // out differently the next time.
  uint32_t column_of(const Expr& expr) {
    if (const auto* collate = expr.as<CollateExpr>()) return column_of(*collate->operand);
    Expr bound = evaluate_.bind(expr);
    if (const auto column = plain_column(bound); column && *column < row_width_) return *column;
    inputs_.push_back(std::move(bound));
    return static_cast<uint32_t>(inputs_.size() - 1);
  }

  // Calls with the same order share the sorted rows, which stay from the first of them to the last.
  std::vector<ColumnBuffer> run_calls(const ColumnRows& rows) const {
    std::vector<std::optional<SortedWindow>> windows(calls_.size());  // by the first call
    CancelTicker ticker(evaluate_.cancel());
    std::vector<ColumnBuffer> results;
    for (auto call = calls_.begin(); call != calls_.end(); ++call) {
      const auto first = std::ranges::find(calls_, call->order, &PlannedWindow::order);
      std::optional<SortedWindow>& window = windows[first - calls_.begin()];
      if (!window) window.emplace(call->order, rows, evaluate_.cancel());
      results.push_back(run_call(*call, *window, rows, ticker));
      const auto next = std::ranges::find(call + 1, calls_.end(), call->order, &PlannedWindow::order);
      if (next == calls_.end()) window.reset();
    }
    return results;
  }

  const size_t row_width_;
  const RowEvaluator& evaluate_;
  std::vector<PlannedWindow> calls_;
  std::vector<Expr> inputs_;  // the columns of the rows, then whatever else the calls read
};

}  // namespace

ColumnRows run_windows(std::span<const WindowItem> calls, const BatchProducer& produce, size_t row_width,
                       const RowEvaluator& evaluate) {
  return Windows(calls, row_width, evaluate).run(produce);
}

}  // namespace vorlane
