#include "sql/executor/query.h"

#include "sql/executor/select/execute_select.h"
#include "sql/executor/select/known_window.h"
#include "sql/executor/set_operation.h"
#include "sql/executor/with.h"
#include "sql/executor/write/delete.h"
#include "sql/executor/write/insert.h"
#include "sql/executor/write/update.h"
#include "sql/value/check_stack.h"

namespace vorlane {
namespace {

Outcome execute_change(const QueryContext& queries, const SelectBody& body) {
  if (const auto* insert = body.as<InsertStmt>()) return execute_insert(queries, *insert);
  if (const auto* update = body.as<UpdateStmt>()) return execute_update(queries, *update);
  return execute_delete(queries, *body.as<DeleteStmt>());
}

StreamPtr open_compound(const QueryContext& queries, const CompoundSelect& compound) {
  if (StreamPtr stream = open_with_known_window(queries, compound, open_compound)) return stream;
  StreamPtr left = open_body(queries, compound.left);
  return open_set_operation(compound, std::move(left), open_body(queries, compound.right), queries.context);
}

StreamPtr open_behind_ctes(const QueryContext& queries, const SelectQuery& query) {
  const auto with_entries = std::make_shared<const QueryContext>(execute_ctes(queries, query));
  StreamPtr stream = open_body(*with_entries, query.body);
  stream->keep_alive(with_entries, query.ctes.empty() ? Lasts::Always : Lasts::OneRun);
  return stream;
}

}  // namespace

StreamPtr open_query(const QueryContext& queries, const SelectQuery& query) {
  if (query.ctes.empty()) return open_body(queries, query.body);
  auto derived = derive_ctes(query);
  if (!derived) return open_behind_ctes(queries, query);
  const auto kept = std::make_shared<const SelectQuery>(*std::move(derived));
  StreamPtr stream = open_behind_ctes(queries, *kept);
  stream->keep_alive(kept, Lasts::Always);
  return stream;
}

StreamPtr open_body(const QueryContext& queries, const SelectBody& body) {
  check_stack();
  if (const auto* select = body.as<SelectStmt>()) return open_select(queries, *select);
  if (const auto* compound = body.as<CompoundSelect>()) return open_compound(queries, *compound);
  // Without RETURNING a change has neither columns nor rows.
  return open_made_rows(execute_change(queries, body).relation.value_or(Relation()));
}

Relation run_query(const QueryContext& queries, const SelectQuery& query) {
  return read_all(open_query(queries, query));
}

Relation run_body(const QueryContext& queries, const SelectBody& body) {
  return read_all(open_body(queries, body));
}

Outcome execute_query(const QueryContext& queries, const SelectQuery& query) {
  if (query.body.is_dml()) return execute_change(execute_ctes(queries, query), query.body);
  return {.relation = run_query(queries, query)};
}

}  // namespace vorlane
