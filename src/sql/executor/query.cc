#include "sql/executor/query.h"

#include "sql/executor/select/driver.h"
#include "sql/value/sql_error.h"

namespace vorlane {

Relation run_query(const QueryContext& context, const SelectQuery& query) {
  if (!query.ctes.empty()) throw SqlError(SqlError::Unsupported, "WITH");
  const SelectStmt* const select = query.body.as<SelectStmt>();
  if (select == nullptr) throw SqlError(SqlError::Unsupported, "UNION, INTERSECT and EXCEPT");
  return execute_select(context, *select);
}

QueryResult execute_query(const QueryContext& context, const SelectQuery& query) {
  Relation relation = run_query(context, query);
  QueryResult result{.rows = std::move(relation.rows)};
  for (SourceColumn& column : relation.columns) result.columns.push_back(std::move(column.name));
  return result;
}

}  // namespace vorlane
