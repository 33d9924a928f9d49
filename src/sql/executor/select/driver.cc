#include "sql/executor/select/driver.h"

#include "base/ascii.h"
#include "base/stack.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/scan/select_from_table.h"
#include "sql/executor/select/from.h"
#include "sql/executor/select/planned_join.h"
#include "sql/executor/select/rows.h"
#include "sql/executor/select/table_functions.h"
#include "sql/executor/select/view.h"
#include "sql/executor/subquery/outer_references.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/parser/restrict.h"
#include "sql/parser/walk.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/system_tables.h"
#include "sql/schema/table_scope.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// `scope` finds in the rows what the names of the block mean.
Relation select_from_rows(const QueryContext& context, const SelectStmt& select, Relation source,
                          const ColumnScope& scope) {
  if (!contains_subquery(select))
    return process_select_rows(std::move(source.rows), {.select = select,
                                                        .statement = context.statement,
                                                        .source_columns = source.columns,
                                                        .row_width = source.columns.size(),
                                                        .scope = &scope});
  PreparedSelect prepared(context, select, scope);
  if (const auto condition = prepared.take_plain_conditions())
    filter_rows(source.rows, *condition, {context.statement, scope});
  return prepared.process(std::move(source.rows), source.columns);
}

Relation select_from_relation(const QueryContext& context, const SelectStmt& select, Relation source) {
  const ColumnScope scope = scope_of(source.columns);
  return select_from_rows(context, select, std::move(source), scope);
}

Relation select_from_table(const QueryContext& context, const SelectStmt& select, const TableSchema& table) {
  if (!contains_subquery(select)) return select_from_table(context.txn, table, select, context.statement);

  PreparedSelect prepared(context, select, table_scope(table));
  if (prepared.is_plain()) return select_from_table(context.txn, table, prepared.select(), context.statement);
  const auto condition = prepared.take_plain_conditions();
  std::vector<Row> rows;
  scan_table(context.txn, table, {.where = condition ? &*condition : nullptr}, context.statement,
             [&](std::string_view, Row& row) { rows.push_back(std::move(row)); });
  return prepared.process(std::move(rows), source_columns(table));
}

// Whether FROM names rows that somebody makes, and neither a view nor a table.
bool reads_made_rows(const QueryContext& context, const SelectStmt& select) {
  return select.from_subquery || select.from_json_table || is_table_function(select.from, select.from_args) ||
         context.ctes.find(ascii_lower(select.from)) != nullptr ||
         find_system_table(context.catalog, select.from) != nullptr;
}

Relation select_from_joins(const QueryContext& context, const SelectStmt& select) {
  SelectStmt rest = select;
  if (any_child(select, expr_has_subquery)) run_constant_subqueries(context, rest);
  auto join = PlannedJoin::make(context, rest);
  if (!join) return select_from_relation(context, rest, join_sources(context, rest));
  rest.where_clause = join->where();
  if (contains_subquery(rest)) {
    Relation joined{join->columns(), {}};
    join->run(append_to(joined.rows));
    return select_from_rows(context, rest, std::move(joined), join->scope());
  }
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
  // One row without columns stands for what FROM would give.
  if (select.from.empty()) return select_from_relation(context, select, {{}, {Row()}});
  if (!select.joins.empty()) return select_from_joins(context, select);
  if (reads_made_rows(context, select))
    return select_from_relation(context, select, load_source(context, select).relation);
  if (const auto view = context.catalog.find_view(select.from)) {
    if (const auto merged = inline_view(context, *view, select)) return execute_select(context, *merged);
    return select_from_relation(context, select, expand_view(context, *view));
  }

  const TablePtr table = context.catalog.find_table(select.from);
  if (table == nullptr) throw SqlError(SqlError::TableNotFound, select.from);
  return select_from_table(context, select, *table);
}

}  // namespace vorlane
