#include "sql/planner/constant_values.h"

#include "base/cancel.h"
#include "base/huge_pages.h"
#include "sql/eval/eval.h"
#include "sql/value/type_mismatch.h"

namespace vorlane {

std::optional<Value> try_constant(const Expr& expr, const StatementContext& context) {
  return try_constant([&] { return eval_constant(expr, context); });
}

std::vector<Value> copy_values(const Column& column, size_t count, const CancelFlag* cancel) {
  std::vector<Value> values;
  reserve_huge_pages(values, count);
  CancelTicker ticker(cancel);
  for (size_t i = 0; i < count; ++i) {
    ticker.tick();
    values.push_back(column.at(i));
  }
  return values;
}

int64_t eval_const_integer(const Expr& expr, const StatementContext& context) {
  const Value value = eval_constant(expr, context);
  if (value.tag() != ValueTag::Integer) throw type_mismatch("INTEGER", value);
  return value.as_integer();
}

}  // namespace vorlane
