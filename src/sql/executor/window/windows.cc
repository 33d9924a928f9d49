#include "sql/executor/window/windows.h"

#include <optional>

#include "base/cancel.h"
#include "sql/eval/comparison.h"

namespace vorlane {
namespace {

Frame planned_frame(const WindowCall& call, const WindowFunction& function, const StatementContext& context) {
  const WindowFrame frame = effective_frame(call.spec);
  // A function that does not look at its frame takes every RANGE.
  if (!function.reads_frame && frame.units == FrameUnits::Range) return {};
  return resolve_frame(frame, context);
}

// The rows in the order of each window. Calls with the same order share it from the first of them to the
// last.
class SharedWindows {
 public:
  SharedWindows(std::span<const PlannedWindow> calls, std::span<const Row> rows, const CancelFlag* cancel)
      : rows_(rows), cancel_(cancel) {
    for (size_t call = 0; call < calls.size(); ++call) {
      const WindowOrder& order = calls[call].order;
      size_t slot = 0;
      while (slot < slots_.size() && slots_[slot].order != order) ++slot;
      if (slot == slots_.size()) slots_.push_back({order, call, std::nullopt});
      slots_[slot].last_call = call;
      slot_of_.push_back(slot);
    }
  }

  const SortedWindow& of_call(size_t call) {
    Slot& slot = slots_[slot_of_[call]];
    if (!slot.window) slot.window.emplace(slot.order, rows_, cancel_);
    return *slot.window;
  }

  void release(size_t call) {
    Slot& slot = slots_[slot_of_[call]];
    if (slot.last_call == call) slot.window.reset();
  }

 private:
  struct Slot {
    const WindowOrder& order;
    size_t last_call;
    std::optional<SortedWindow> window;
  };

  std::span<const Row> rows_;
  const CancelFlag* cancel_;
  std::vector<Slot> slots_;
  std::vector<size_t> slot_of_;  // of each call
};

void run_call(const PlannedWindow& call, const SortedWindow& window, std::span<Row> rows,
              CancelTicker& ticker) {
  for (size_t i = 0; i < window.partitions(); ++i)
    call.function.compute({.all_rows = rows,
                           .rows = window.partition(i),
                           .keys = window.keys(),
                           .partition_keys = call.order.partition_keys,
                           .arguments = call.arguments,
                           .collation = call.collation,
                           .frame = call.frame,
                           .result = call.result,
                           .ticker = ticker});
}

}  // namespace

const PlannedWindow& Windows::add(const WindowCall& call) {
  const WindowFunction& function = find_window_function(call.name, call.args.size());
  PlannedWindow planned{.function = function,
                        .frame = planned_frame(call, function, evaluate_.context),
                        .order = order_of(call.spec),
                        .arguments = {},
                        .collation = Collation::Binary,
                        .result = static_cast<uint32_t>(row_width_ + calls_.size())};
  for (const Expr& argument : call.args) planned.arguments.push_back(column_of(argument));
  if (!call.args.empty())
    planned.collation = effective_collation(call.args[0], evaluate_.scope).value_or(Collation::Binary);
  calls_.push_back(std::move(planned));
  return calls_.back();
}

WindowOrder Windows::order_of(const WindowSpec& spec) {
  WindowOrder order{.partition_keys = spec.partition_by.size()};
  const auto add = [&](const OrderByItem& item) {
    order.columns.push_back(column_of(item.expr));
    order.keys.emplace_back(item,
                            effective_collation(item.expr, evaluate_.scope).value_or(Collation::Binary));
  };
  for (const Expr& expr : spec.partition_by) add({.expr = expr});
  for (const OrderByItem& item : spec.order_by) add(item);
  return order;
}

// Each computed expression gets a column of its own, even when there is an equal one: its value may come out
// differently the next time.
uint32_t Windows::column_of(const Expr& expr) {
  if (const auto* collate = expr.as<CollateExpr>()) return column_of(*collate->operand);
  Expr bound = evaluate_.bind(expr);
  if (const auto column = plain_column(bound); column && *column < row_width_) return *column;
  computed_.push_back(std::move(bound));
  return static_cast<uint32_t>(row_width() - 1);
}

void Windows::compute_columns(std::vector<Row>& rows) const {
  CancelTicker ticker(evaluate_.cancel());
  for (Row& row : rows) {
    ticker.tick();
    row.resize(row_width_);
    row.resize(row_width());
    for (size_t i = 0; i < computed_.size(); ++i) row[first_computed_ + i] = evaluate_(computed_[i], row);
  }
}

void Windows::run(std::vector<Row>& rows) const {
  compute_columns(rows);
  SharedWindows windows(calls_, rows, evaluate_.cancel());
  CancelTicker ticker(evaluate_.cancel());
  for (size_t call = 0; call < calls_.size(); ++call) {
    run_call(calls_[call], windows.of_call(call), rows, ticker);
    windows.release(call);
  }
}

}  // namespace vorlane
