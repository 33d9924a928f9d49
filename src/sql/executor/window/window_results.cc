#include "sql/executor/window/window_results.h"

#include <optional>

#include "base/cancel.h"
#include "sql/eval/comparison.h"

namespace vorlane {
namespace {

Frame planned_frame(const WindowCall& call, const WindowFunction& function,
                    const StatementContext& statement) {
  const WindowFrame frame = effective_frame(call.spec);
  // A function that does not look at its frame takes every RANGE.
  if (!function.reads_frame && frame.units == FrameUnits::Range) return {};
  return resolve_frame(frame, statement);
}

ValueTable read_arguments(const PlannedWindow& call, const std::vector<Row>& rows,
                          const RowEvaluator& evaluate) {
  ValueTable values(rows.size(), call.arguments.size());
  if (call.arguments.empty()) return values;
  CancelTicker ticker(evaluate.cancel());
  for (size_t row = 0; row < rows.size(); ++row) {
    ticker.tick();
    for (size_t i = 0; i < call.arguments.size(); ++i)
      values[row][i] = evaluate(call.arguments[i], rows[row]);
  }
  return values;
}

// The rows in the order of each window. Calls with the same order share it from the first of them to the
// last.
class SharedWindows {
 public:
  SharedWindows(const std::vector<PlannedWindow>& calls, const std::vector<Row>& rows,
                const RowEvaluator& evaluate)
      : rows_(rows), evaluate_(evaluate) {
    for (size_t call = 0; call < calls.size(); ++call) {
      const WindowOrder& order = calls[call].order;
      size_t slot = 0;
      while (slot < slots_.size() && !slots_[slot].order.is_same_as(order)) ++slot;
      if (slot == slots_.size()) slots_.push_back({order, call, std::nullopt});
      slots_[slot].last_call = call;
      slot_of_.push_back(slot);
    }
  }

  const SortedWindow& of_call(size_t call) {
    Slot& slot = slots_[slot_of_[call]];
    if (!slot.window) slot.window.emplace(slot.order, rows_, evaluate_);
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

  const std::vector<Row>& rows_;
  const RowEvaluator& evaluate_;
  std::vector<Slot> slots_;
  std::vector<size_t> slot_of_;  // of each call
};

void compute(const PlannedWindow& call, const SortedWindow& window, const ValueTable& arguments,
             ValueTable& results, size_t column, const CancelFlag* cancel) {
  CancelTicker ticker(cancel);
  for (size_t i = 0; i < window.partitions(); ++i)
    call.function.compute({.rows = window.partition(i),
                           .keys = window.keys(),
                           .partition_keys = call.order.partition_keys,
                           .arguments = arguments,
                           .collation = call.collation,
                           .frame = call.frame,
                           .results = results,
                           .column = column,
                           .ticker = ticker});
}

}  // namespace

PlannedWindow::PlannedWindow(const WindowCall& call, const RowEvaluator& evaluate)
    : function(find_window_function(call.name, call.args.size())),
      frame(planned_frame(call, function, evaluate.statement)),
      collation(Collation::Binary),
      order(call.spec, evaluate) {
  for (const Expr& argument : call.args) arguments.push_back(evaluate.bind(argument));
  if (!arguments.empty())
    collation = effective_collation(call.args[0], evaluate.scope).value_or(Collation::Binary);
}

void append_window_results(std::vector<Row>& rows, size_t row_width, const std::vector<PlannedWindow>& calls,
                           const RowEvaluator& evaluate) {
  std::vector<ValueTable> arguments;
  for (const PlannedWindow& call : calls) arguments.push_back(read_arguments(call, rows, evaluate));

  ValueTable results(rows.size(), calls.size());
  SharedWindows windows(calls, rows, evaluate);
  for (size_t call = 0; call < calls.size(); ++call) {
    compute(calls[call], windows.of_call(call), arguments[call], results, call, evaluate.cancel());
    windows.release(call);
    arguments[call] = {};
  }

  CancelTicker ticker(evaluate.cancel());
  for (size_t row = 0; row < rows.size(); ++row) {
    ticker.tick();
    rows[row].reserve(row_width + calls.size());
    rows[row].resize(row_width);
    for (size_t call = 0; call < calls.size(); ++call) rows[row].push_back(std::move(results[row][call]));
  }
}

}  // namespace vorlane
