#include "sql/encoding/missing_column.h"

#include "base/cancel.h"
#include "sql/eval/cast.h"
#include "sql/eval/eval.h"
#include "sql/value/sql_error.h"

namespace vorlane {

Value missing_column_value(const TableColumn& column, bool strict, const StatementContext& context) {
  if (!column.default_value) return Value();
  Value value = coerce_for_column(eval_constant(column.default_value->expr, context), column.data_type,
                                  column.name, strict);
  poll_cancel(context.cancel);
  if (value.is_null() && !column.nullable) throw SqlError(SqlError::NotNullViolation, column.name);
  return value;
}

}  // namespace vorlane
