#include "sql/value/check_stack.h"

#include "sql/value/sql_error.h"

namespace vorlane {

void throw_stack_exhausted() { throw SqlError(SqlError::Plan, "recursion limit exceeded"); }

}  // namespace vorlane
