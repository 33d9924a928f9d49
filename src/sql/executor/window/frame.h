#pragma once

#include <cstdint>

#include "sql/tree/expr.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// Which rows a window function sees from one row of its partition: those from `start` to `end`, counted from
// that row. In a RANGE frame they count from the first and the last row that ORDER BY holds equal to it.
struct Frame {
  static constexpr int64_t kUnbounded = int64_t{1} << 40;  // beyond the end of every partition

  int64_t start = -kUnbounded;
  int64_t end = kUnbounded;
  bool by_peers = false;
};

// The frame of a window, or the one that it has when none is written. Fails with `InvalidValue` when it would
// end before it starts, and for its offsets with that or with `Unsupported`. Those of a RANGE that the
// function does not read are not looked at.
Frame find_frame(const WindowSpec& spec, bool is_read, const StatementContext& context);

}  // namespace vorlane
