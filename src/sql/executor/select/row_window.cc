#include "sql/executor/select/row_window.h"

#include <algorithm>

#include "sql/planner/constant_values.h"

namespace vorlane {
namespace {

uint64_t row_count(const std::optional<Expr>& expr, uint64_t none, const StatementContext& context) {
  if (!expr) return none;
  return static_cast<uint64_t>(std::max<int64_t>(eval_const_integer(*expr, context), 0));
}

}  // namespace

RowWindow::RowWindow(const std::optional<Expr>& offset_expr, const std::optional<Expr>& limit_expr,
                     const StatementContext& context)
    : offset(row_count(offset_expr, 0, context)), limit(row_count(limit_expr, UINT64_MAX, context)) {}

bool RowWindow::pass(Batch& batch, const BatchSink& sink) {
  const uint64_t skipped = std::min<uint64_t>(offset, batch.rows.size());
  batch.rows.erase(batch.rows.begin(), batch.rows.begin() + static_cast<ptrdiff_t>(skipped));
  if (batch.rows.size() > limit) batch.rows.resize(limit);
  offset -= skipped;
  limit -= batch.rows.size();
  return (batch.rows.empty() || sink(batch)) && end() > 0;
}

}  // namespace vorlane
