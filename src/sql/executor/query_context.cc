#include "sql/executor/query_context.h"

#include "sql/value/sql_error.h"

namespace vorlane {

WriteTxn& QueryContext::writer() const {
  if (WriteTxn* const writer = txn.writer()) return *writer;
  throw SqlError(SqlError::Unsupported, "DML CTE bodies require an active write transaction");
}

}  // namespace vorlane
