#include "sql/executor/select/row_window.h"

#include <algorithm>

#include "sql/planner/constant_values.h"

namespace vorlane {
namespace {

uint64_t row_count(const std::optional<Expr>& expr, uint64_t none, const StatementContext& context) {
  if (!expr) return none;
  return static_cast<uint64_t>(std::max<int64_t>(eval_const_integer(*expr, context), 0));
}

// Gives how many rows lay before it.
template <class T>
uint64_t keep_window(std::vector<T>& rows, const RowWindow& window) {
  const uint64_t skipped = std::min<uint64_t>(window.offset, rows.size());
  rows.erase(rows.begin(), rows.begin() + static_cast<ptrdiff_t>(skipped));
  if (rows.size() > window.limit) rows.resize(window.limit);
  return skipped;
}

}  // namespace

RowWindow::RowWindow(const std::optional<Expr>& offset_expr, const std::optional<Expr>& limit_expr,
                     const StatementContext& context)
    : offset(row_count(offset_expr, 0, context)), limit(row_count(limit_expr, UINT64_MAX, context)) {}

void RowWindow::cut(std::vector<Row>& rows) const { keep_window(rows, *this); }

bool RowWindow::pass(Batch& batch, const BatchSink& sink) {
  offset -= keep_window(batch.rows, *this);
  limit -= batch.rows.size();
  return (batch.rows.empty() || sink(batch)) && end() > 0;
}

}  // namespace vorlane
