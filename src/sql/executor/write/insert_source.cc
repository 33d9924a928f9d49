#include "sql/executor/write/insert_source.h"

#include <fmt/format.h>

#include "sql/executor/query.h"
#include "sql/executor/subquery/subquery_slots.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// The rows of VALUES with the results of their subqueries, which see nothing of what the statement inserts.
std::vector<std::vector<Expr>> run_subqueries(const QueryContext& queries,
                                              std::vector<std::vector<Expr>> rows) {
  const auto run = [&](Expr& value) {
    if (expr_has_subquery(value)) value = evaluate_subqueries(queries, std::move(value));
  };
  for_each_child(rows, run);
  return rows;
}

}  // namespace

InsertSource::InsertSource(const QueryContext& queries, const InsertStmt& insert, size_t width)
    : width_(width) {
  if (const auto* rows = std::get_if<std::vector<std::vector<Expr>>>(&insert.source)) {
    if (any_child(*rows, expr_has_subquery)) rows = &(with_results_ = run_subqueries(queries, *rows));
    listed_ = *rows;
    return;
  }
  Relation source = run_query(queries, std::get<SelectQuery>(insert.source));
  if (source.columns.size() != width)
    throw SqlError(SqlError::InvalidValue,
                   fmt::format("INSERT ... SELECT column count mismatch: expected {}, got {}", width,
                               source.columns.size()));
  selected_ = std::move(source.rows);
}

void InsertSource::refuse_values(size_t count) const {
  throw SqlError(SqlError::InvalidValue, fmt::format("expected {} values, got {}", width_, count));
}

}  // namespace vorlane
