#include "sql/eval/columns_read.h"

#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {

void ColumnsRead::add(const Expr& expr, const StatementContext& context) {
  if (const auto column = plain_column(expr)) {
    bits_ |= uint64_t{1} << *column % 64;
  } else if (expr.as<InputRefExpr>()) {
    bits_ = UINT64_MAX;
    has_slot_ = true;
  } else if (is_name(expr)) {
    if (!SuppliedRows::of(context).have(expr)) bits_ = UINT64_MAX;
  } else {
    for_each_child(expr, [&](const Expr& child) { add(child, context); });
  }
}

BatchRow::BatchRow(const Batch& batch, ColumnsRead read) : batch_(batch) {
  memory_->values.resize(batch.columns.size());
  memory_->columns.clear();
  for (uint32_t column = 0; column < batch.columns.size(); ++column)
    if (read.has(column) && batch.columns[column].form != Column::Nulls) memory_->columns.push_back(column);
}

}  // namespace vorlane
