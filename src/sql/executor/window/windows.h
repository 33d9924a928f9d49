#pragma once

#include <vector>

#include "sql/eval/row_evaluator.h"
#include "sql/executor/window/frame.h"
#include "sql/executor/window/functions.h"
#include "sql/executor/window/sorted_window.h"

namespace vorlane {

// A call of a window function, checked. What it reads are inputs of its `Windows`.
struct PlannedWindow {
  const WindowFunction& function;
  Frame frame;
  WindowOrder order;
  std::vector<uint32_t> arguments;
  Collation collation;  // of the first one
  uint32_t result;      // its column in the rows
};

// The window calls of a block, which run over the same rows.
class Windows {
 public:
  // Rows come with `row_width` values; behind these will be the results of the calls.
  Windows(size_t row_width, const RowEvaluator& evaluate);

  // Fails with what is wrong about the call, before any row is looked at.
  const PlannedWindow& add(const WindowCall& call);

  // The rows with the results, in the order in which they came.
  ColumnRows run(const BatchProducer& produce) const;

 private:
  uint32_t column_of(const Expr& expr);
  WindowOrder order_of(const WindowSpec& spec);

  size_t row_width_;
  const RowEvaluator& evaluate_;
  std::vector<PlannedWindow> calls_;
  std::vector<Expr> inputs_;  // the columns of the rows, then whatever else the calls read
};

}  // namespace vorlane
