#include "sql/executor/select/driver.h"

#include "base/ascii.h"
#include "base/stack.h"
#include "sql/executor/scan/select_from_table.h"
#include "sql/executor/select/from.h"
#include "sql/executor/select/planned_join.h"
#include "sql/executor/select/rows.h"
#include "sql/executor/select/table_functions.h"
#include "sql/executor/select/view.h"
#include "sql/parser/restrict.h"
#include "sql/parser/walk.h"
#include "sql/schema/system_tables.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

[[noreturn]] void refuse(const char* what) { throw SqlError(SqlError::Unsupported, what); }

// LIMIT and OFFSET are not looked into, nor are the tables of FROM.
bool contains_subquery(const SelectStmt& select) {
  return any_child(select.columns, expr_has_subquery) || any_child(select.where_clause, expr_has_subquery) ||
         any_child(select.group_by, expr_has_subquery) || any_child(select.having, expr_has_subquery) ||
         any_child(select.order_by, expr_has_subquery);
}

// One row without columns stands for what FROM would give.
Relation select_without_from(const SelectStmt& select, const StatementContext& statement) {
  const std::vector<SourceColumn> no_columns;
  return process_select_rows({Row()}, {select, statement, no_columns, 0});
}

Relation select_from_relation(const QueryContext& context, const SelectStmt& select, Relation source) {
  return process_select_rows(std::move(source.rows), {.select = select,
                                                      .statement = context.statement,
                                                      .source_columns = source.columns,
                                                      .row_width = source.columns.size()});
}

// Whether FROM names rows that somebody makes, and neither a view nor a table.
bool reads_made_rows(const QueryContext& context, const SelectStmt& select) {
  return select.from_subquery || select.from_json_table || is_table_function(select.from, select.from_args) ||
         context.ctes.find(ascii_lower(select.from)) != nullptr ||
         find_system_table(context.catalog, select.from) != nullptr;
}

Relation select_from_joins(const QueryContext& context, const SelectStmt& select) {
  auto join = PlannedJoin::make(context, select);
  if (!join) return select_from_relation(context, select, join_sources(context, select));
  SelectStmt rest = select;
  rest.where_clause = join->where();
  return process_select_rows([&](const RowSink& sink) { join->run(sink); },
                             {.select = rest,
                              .statement = context.statement,
                              .source_columns = join->columns(),
                              .row_width = join->columns().size(),
                              .scope = &join->scope()});
}

}  // namespace

// The first source that applies makes the rows: a table function, derived tables, a system table, a view, the
// tables of a join, one table. Each comes before what its name would otherwise mean.
Relation execute_select(const QueryContext& context, const SelectStmt& select) {
  if (stack_is_low()) throw SqlError(SqlError::Plan, "recursion limit exceeded");
  if (contains_subquery(select)) refuse("subqueries");
  if (select.from.empty()) return select_without_from(select, context.statement);
  if (!select.joins.empty()) return select_from_joins(context, select);
  if (reads_made_rows(context, select))
    return select_from_relation(context, select, load_source(context, select).relation);
  if (const auto view = context.catalog.find_view(select.from)) {
    if (const auto merged = inline_view(context, *view, select)) return execute_select(context, *merged);
    return select_from_relation(context, select, expand_view(context, *view));
  }

  const TablePtr table = context.catalog.find_table(select.from);
  if (table == nullptr) throw SqlError(SqlError::TableNotFound, select.from);
  return select_from_table(context.txn, *table, select, context.statement);
}

}  // namespace vorlane
