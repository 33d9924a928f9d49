#pragma once

#include <vector>

#include "sql/eval/row_evaluator.h"
#include "sql/executor/window/frame.h"
#include "sql/executor/window/functions.h"
#include "sql/executor/window/sorted_window.h"

namespace vorlane {

// A call of a window function, checked. What it reads and its result are columns of the rows.
struct PlannedWindow {
  const WindowFunction& function;
  Frame frame;
  WindowOrder order;
  std::vector<uint32_t> arguments;
  Collation collation;  // of the first one
  uint32_t result;
};

// The window calls of a block, which run over the same rows.
class Windows {
 public:
  // Rows come with `row_width` values; behind these will be the results of `calls` calls.
  Windows(size_t row_width, size_t calls, const RowEvaluator& evaluate)
      : row_width_(row_width), first_computed_(row_width + calls), evaluate_(evaluate) {}

  // Fails with what is wrong about the call, before any row is looked at.
  const PlannedWindow& add(const WindowCall& call);

  // Puts the results into the rows, which keep their order.
  void run(std::vector<Row>& rows) const;

  // How many values the rows have then.
  size_t row_width() const noexcept { return first_computed_ + computed_.size(); }

 private:
  uint32_t column_of(const Expr& expr);
  WindowOrder order_of(const WindowSpec& spec);
  void compute_columns(std::vector<Row>& rows) const;

  size_t row_width_;
  size_t first_computed_;
  const RowEvaluator& evaluate_;
  std::vector<PlannedWindow> calls_;
  std::vector<Expr> computed_;  // what the calls read that is no column of the rows yet
};

}  // namespace vorlane
