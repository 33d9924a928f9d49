#include "sql/executor/query.h"

#include "sql/executor/select/execute_select.h"
#include "sql/executor/set_operation.h"
#include "sql/executor/with.h"
#include "sql/executor/write/delete.h"
#include "sql/executor/write/insert.h"
#include "sql/executor/write/update.h"
#include "sql/value/check_stack.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// Runs a body of any kind.
class BodyRunner {
 public:
  explicit BodyRunner(const QueryContext& queries) : queries_(queries) {}

  Outcome operator()(const Box<SelectStmt>& select) const {
    return {.relation = execute_select(queries_, *select)};
  }

  Outcome operator()(const Box<CompoundSelect>& compound) const {
    Relation left = run_body(queries_, compound->left);
    return {.relation = execute_set_operation(*compound, std::move(left), run_body(queries_, compound->right),
                                              queries_.context)};
  }

  Outcome operator()(const Box<InsertStmt>& insert) const { return execute_insert(queries_, *insert); }
  Outcome operator()(const Box<UpdateStmt>& update) const { return execute_update(queries_, *update); }
  Outcome operator()(const Box<DeleteStmt>& deletion) const { return execute_delete(queries_, *deletion); }

 private:
  const QueryContext& queries_;
};

Outcome execute_body(const QueryContext& queries, const SelectBody& body) {
  check_stack();
  return std::visit(BodyRunner(queries), body.node);
}

// Without RETURNING a change has neither columns nor rows.
Relation relation_of(Outcome outcome) { return std::move(outcome.relation).value_or(Relation()); }

}  // namespace

Outcome execute_query(const QueryContext& queries, const SelectQuery& query) {
  if (query.ctes.empty()) return execute_body(queries, query.body);
  if (const auto merged = inline_single_cte(query)) return {.relation = execute_select(queries, *merged)};
  if (const auto derived = derive_last_cte(query))
    return execute_body(execute_ctes(queries, *derived), derived->body);
  return execute_body(execute_ctes(queries, query), query.body);
}

Relation run_query(const QueryContext& queries, const SelectQuery& query) {
  return relation_of(execute_query(queries, query));
}

Relation run_body(const QueryContext& queries, const SelectBody& body) {
  return relation_of(execute_body(queries, body));
}

}  // namespace vorlane
