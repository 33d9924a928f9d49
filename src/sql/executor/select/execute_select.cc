#include "sql/executor/select/execute_select.h"

#include "base/ascii.h"
#include "base/stack.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/block.h"
#include "sql/executor/select/from.h"
#include "sql/executor/select/planned_join.h"
#include "sql/executor/select/select_from_table.h"
#include "sql/executor/select/table_functions.h"
#include "sql/executor/select/view.h"
#include "sql/executor/subquery/outer_references.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/system_tables.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// `scope` finds in the rows what the names of the block mean.
Relation select_from_rows(const QueryContext& queries, const SelectStmt& select, Relation source,
                          const ColumnScope& scope) {
  if (!contains_subquery(select))
    return process_select_rows(std::move(source.rows), {.select = select,
                                                        .statement = queries.context,
                                                        .source_columns = source.columns,
                                                        .row_width = source.columns.size(),
                                                        .scope = &scope});
  PreparedSelect prepared(queries, select, scope);
  if (const auto condition = prepared.take_plain_conditions())
    filter_rows(source.rows, *condition, {queries.context, scope});
  return prepared.process(std::move(source.rows), source.columns);
}

Relation select_from_relation(const QueryContext& queries, const SelectStmt& select, Relation source) {
  const ColumnScope scope = scope_of(source.columns);
  return select_from_rows(queries, select, std::move(source), scope);
}

Relation select_from_table(const QueryContext& queries, const SelectStmt& select, const TableSchema& table) {
  if (!contains_subquery(select)) return select_from_table(queries.txn, table, select, queries.context);

  PreparedSelect prepared(queries, select, table_scope(table));
  if (prepared.is_plain()) return select_from_table(queries.txn, table, prepared.select(), queries.context);
  const auto condition = prepared.take_plain_conditions();
  std::vector<Row> rows;
  scan_table(queries.txn, table, {.where = condition ? &*condition : nullptr}, queries.context,
             [&](std::string_view, Row& row) { rows.push_back(std::move(row)); });
  return prepared.process(std::move(rows), source_columns(table));
}

// Whether FROM names rows that somebody makes, and neither a view nor a table.
bool reads_made_rows(const QueryContext& queries, const SelectStmt& select) {
  return select.from.subquery || select.from.json_table ||
         is_table_function(select.from.name, select.from.args) ||
         queries.ctes.find(ascii_lower(select.from.name)) != nullptr ||
         find_system_table(queries.catalog, select.from.name) != nullptr;
}

Relation select_from_joins(const QueryContext& queries, const SelectStmt& select) {
  SelectStmt rest = select;
  if (any_child(select, expr_has_subquery)) run_constant_subqueries(queries, rest);
  auto join = PlannedJoin::make(queries, rest);
  if (!join) return select_from_relation(queries, rest, join_sources(queries, rest));
  rest.where_clause = join->where();
  if (contains_subquery(rest)) {
    Relation joined{join->columns(), {}};
    join->run(append_to(joined.rows));
    return select_from_rows(queries, rest, std::move(joined), join->scope());
  }
  return process_select_rows([&](const RowSink& sink) { join->run(sink); },
                             {.select = rest,
                              .statement = queries.context,
                              .source_columns = join->columns(),
                              .row_width = join->columns().size(),
                              .scope = &join->scope()});
}

}  // namespace

// The first source that applies makes the rows: a table function, derived tables, a system table, a view, the
// tables of a join, one table. Each comes before what its name would otherwise mean.
Relation execute_select(const QueryContext& queries, const SelectStmt& select) {
  if (stack_is_low()) throw SqlError(SqlError::Plan, "recursion limit exceeded");
  // One row without columns stands for what FROM would give.
  if (select.from.name.empty()) return select_from_relation(queries, select, {{}, {Row()}});
  if (!select.joins.empty()) return select_from_joins(queries, select);
  if (reads_made_rows(queries, select))
    return select_from_relation(queries, select, load_source(queries, select.from).relation);
  if (const auto view = queries.catalog.find_view(select.from.name)) {
    if (const auto merged = inline_view(queries, *view, select)) return execute_select(queries, *merged);
    return select_from_relation(queries, select, expand_view(queries, *view));
  }

  const TablePtr table = queries.catalog.find_table(select.from.name);
  if (table == nullptr) throw SqlError(SqlError::TableNotFound, select.from.name);
  return select_from_table(queries, select, *table);
}

}  // namespace vorlane
