#include "sql/executor/query.h"

#include "base/stack.h"
#include "sql/executor/select/execute_select.h"
#include "sql/executor/set_operation.h"
#include "sql/executor/with.h"
#include "sql/executor/write/delete.h"
#include "sql/executor/write/insert.h"
#include "sql/executor/write/update.h"
#include "sql/value/sql_error.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

// Runs a body of any kind.
class BodyRunner {
 public:
  explicit BodyRunner(const QueryContext& queries) : queries_(queries) {}

  Relation operator()(const Box<SelectStmt>& select) const { return execute_select(queries_, *select); }

  Relation operator()(const Box<CompoundSelect>& compound) const {
    Relation left = run_body(queries_, compound->left);
    return execute_set_operation(*compound, std::move(left), run_body(queries_, compound->right),
                                 queries_.context);
  }

  Relation operator()(const Box<InsertStmt>& insert) const {
    return returned(execute_insert(writer(), queries_.catalog, *insert, queries_.context, queries_.ctes));
  }
  Relation operator()(const Box<UpdateStmt>& update) const {
    return returned(execute_update(writer(), queries_.catalog, *update, queries_.context));
  }
  Relation operator()(const Box<DeleteStmt>& remove) const {
    return returned(execute_delete(writer(), queries_.catalog, *remove, queries_.context));
  }

 private:
  WriteTxn& writer() const {
    if (WriteTxn* writer = queries_.txn.writer()) return *writer;
    throw SqlError(SqlError::Unsupported, "DML CTE bodies require an active write transaction");
  }

  // Without RETURNING a change has neither columns nor rows.
  static Relation returned(ExecutionResult result) {
    Relation relation;
    auto* rows = std::get_if<QueryResult>(&result);
    if (rows == nullptr) return relation;
    for (std::string& name : rows->columns) relation.columns.push_back({std::move(name)});
    relation.rows = std::move(rows->rows);
    return relation;
  }

  const QueryContext& queries_;
};

}  // namespace

Relation run_body(const QueryContext& queries, const SelectBody& body) {
  if (stack_is_low()) throw SqlError(SqlError::Plan, "recursion limit exceeded");
  return std::visit(BodyRunner(queries), body.node);
}

Relation run_query(const QueryContext& queries, const SelectQuery& query) {
  if (query.ctes.empty()) return run_body(queries, query.body);
  if (const auto merged = inline_single_cte(query)) return execute_select(queries, *merged);
  return run_body(execute_ctes(queries, query), query.body);
}

QueryResult execute_query(const QueryContext& queries, const SelectQuery& query) {
  Relation relation = run_query(queries, query);
  QueryResult result{.rows = std::move(relation.rows)};
  for (SourceColumn& column : relation.columns) result.columns.push_back(std::move(column.name));
  return result;
}

}  // namespace vorlane
