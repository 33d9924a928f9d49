#include "sql/executor/window/sorted_window.h"

#include <algorithm>
#include <numeric>

#include "base/cancel.h"
#include "sql/eval/comparison.h"

namespace vorlane {
namespace {

bool is_column(const Expr& expr) {
  const auto* collate = expr.as<CollateExpr>();
  return collate != nullptr ? is_column(*collate->operand) : expr.as<InputRefExpr>() != nullptr;
}

SortValues read_keys(const WindowOrder& order, const std::vector<Row>& rows, const RowEvaluator& evaluate) {
  SortValues values(order.keys, rows.size());
  CancelTicker ticker(evaluate.cancel());
  for (const Row& row : rows) {
    ticker.tick();
    for (const Expr& expr : order.exprs) values.push_back(evaluate(expr, row));
  }
  return values;
}

std::vector<uint32_t> all_rows(size_t count) {
  std::vector<uint32_t> rows(count);
  std::iota(rows.begin(), rows.end(), 0U);
  return rows;
}

}  // namespace

WindowOrder::WindowOrder(const WindowSpec& spec, const RowEvaluator& evaluate)
    : partition_keys(spec.partition_by.size()) {
  const auto add = [&](const OrderByItem& item) {
    keys.emplace_back(item, effective_collation(item.expr, evaluate.scope).value_or(Collation::Binary));
    exprs.push_back(evaluate.bind(item.expr));
  };
  for (const Expr& expr : spec.partition_by) add({.expr = expr});
  for (const OrderByItem& item : spec.order_by) add(item);
}

bool WindowOrder::is_same_as(const WindowOrder& other) const {
  return partition_keys == other.partition_keys && keys == other.keys && exprs == other.exprs &&
         std::ranges::all_of(exprs, is_column);
}

SortedWindow::SortedWindow(const WindowOrder& order, const std::vector<Row>& rows,
                           const RowEvaluator& evaluate)
    : keys_(read_keys(order, rows, evaluate)),
      rows_(order.keys.empty() ? all_rows(rows.size()) : sorted_rows(keys_, UINT64_MAX, evaluate.cancel())) {
  CancelTicker ticker(evaluate.cancel());
  for (uint32_t i = 1; i < rows_.size(); ++i) {
    ticker.tick();
    if (!keys_.equal(rows_[i - 1], rows_[i], 0, order.partition_keys)) ends_.push_back(i);
  }
  if (!rows_.empty()) ends_.push_back(static_cast<uint32_t>(rows_.size()));
}

}  // namespace vorlane
