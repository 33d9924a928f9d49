#pragma once

#include <cstdint>
#include <optional>

#include "sql/tree/expr.h"
#include "sql/value/batch.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// OFFSET and LIMIT of a block or of a set operation, as numbers. A negative one counts as 0.
struct RowWindow {
  uint64_t offset = 0;
  uint64_t limit = UINT64_MAX;

  RowWindow(const std::optional<Expr>& offset, const std::optional<Expr>& limit,
            const StatementContext& context);

  // How many rows must be in order before the window is cut.
  uint64_t end() const noexcept { return limit > UINT64_MAX - offset ? UINT64_MAX : offset + limit; }

  // A step between a producer and its sink: lets the rows of the window pass, and counts both numbers down.
  // Whether more are wanted.
  bool pass(Batch& batch, const BatchSink& sink);
};

}  // namespace vorlane
