#include "sql/planner/constant_values.h"

#include "sql/eval/eval.h"
#include "sql/value/type_mismatch.h"

namespace vorlane {

std::optional<Value> try_constant(const Expr& expr, const StatementContext& context) {
  return try_constant([&] { return eval_constant(expr, context); });
}

int64_t eval_const_integer(const Expr& expr, const StatementContext& context) {
  const Value value = eval_constant(expr, context);
  if (value.tag() != ValueTag::Integer) throw type_mismatch("INTEGER", value);
  return value.as_integer();
}

}  // namespace vorlane
