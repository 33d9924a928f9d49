#pragma once

#include <vector>

#include "sql/executor/row_evaluator.h"
#include "sql/executor/window/frame.h"
#include "sql/executor/window/functions.h"
#include "sql/executor/window/sorted_window.h"

namespace vorlane {

// One call of a window function, checked and ready to run over the rows that the evaluator describes.
struct PlannedWindow {
  const WindowFunction& function;
  Frame frame;
  std::vector<Expr> arguments;  // bound
  Collation collation;          // of the first one
  WindowOrder order;

  // Fails with what is wrong about the call.
  PlannedWindow(const WindowCall& call, const RowEvaluator& evaluate);
};

// Puts the results of the calls behind the `row_width` values of each row. The rows keep their order.
void append_window_results(std::vector<Row>& rows, size_t row_width, const std::vector<PlannedWindow>& calls,
                           const RowEvaluator& evaluate);

}  // namespace vorlane
