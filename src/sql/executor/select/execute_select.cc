#include "sql/executor/select/execute_select.h"

#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/block.h"
#include "sql/executor/select/derived_table.h"
#include "sql/executor/select/from.h"
#include "sql/executor/select/planned_join.h"
#include "sql/executor/select/select_from_table.h"
#include "sql/executor/select/table_functions.h"
#include "sql/executor/select/view.h"
#include "sql/executor/subquery/outer_references.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/table_select.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// `scope` finds in the rows what the names of the block mean.
Relation select_from_rows(const QueryContext& queries, const SelectStmt& select, Relation source,
                          const ColumnScope& scope) {
  if (!contains_subquery(select))
    return SelectBlock(select, source.columns, scope, queries.context).run(batches_of(source.rows));
  PreparedSelect prepared(queries, select, scope);
  if (const auto condition = prepared.take_plain_conditions())
    filter_rows(source.rows, *condition, {queries.context, scope});
  return prepared.process(batches_of(source.rows), source.columns);
}

Relation select_from_relation(const QueryContext& queries, const SelectStmt& select, Relation source) {
  const ColumnScope scope = scope_of(source.columns);
  return select_from_rows(queries, select, std::move(source), scope);
}

Relation select_from_table(const QueryContext& queries, const SelectStmt& select, const TableSchema& table) {
  const auto plan_and_run = [&](const SelectStmt& block) {
    return select_from_table(queries.txn, TableSelect(table, block, SuppliedRows::of(queries.context)),
                             queries.context);
  };
  if (!contains_subquery(select)) return plan_and_run(select);

  PreparedSelect prepared(queries, select, table_scope(table));
  if (prepared.is_plain()) return plan_and_run(prepared.select());
  const auto condition = prepared.take_plain_conditions();
  const TableRead read(table, {.where = condition ? &*condition : nullptr},
                       SuppliedRows::of(queries.context));
  return prepared.process(
      [&](const BatchSink& sink) { TableScan(queries.txn, read, queries.context).hand_to(sink); },
      source_columns(table));
}

bool is_named_source(const FromItem& item) {
  return !item.subquery && !item.json_table && !is_table_function(item.name, item.args);
}

Relation select_from_joins(const QueryContext& queries, const SelectStmt& select) {
  SelectStmt rest = select;
  if (any_child(select, expr_has_subquery)) run_constant_subqueries(queries, rest);
  const PlannedJoin join(queries, rest);
  rest.where_clause = join.where();
  if (contains_subquery(rest)) {
    Relation joined(join.columns());
    join.run(append_to(joined.rows));
    return select_from_rows(queries, rest, std::move(joined), join.scope());
  }
  const SelectBlock block(rest, join.columns(), join.scope(), queries.context);
  return block.run([&](const BatchSink& sink) { join.run(sink); });
}

}  // namespace

Relation execute_select(const QueryContext& queries, const SelectStmt& select) {
  check_stack();
  // One row without columns stands for what FROM would give.
  if (select.from.name.empty())
    return select_from_relation(queries, select, {{}, ColumnRows(std::vector<ColumnBuffer>(), 1)});
  if (!select.joins.empty()) return select_from_joins(queries, select);
  if (select.from.subquery)
    if (auto result = select_through_derived_table(queries, select)) return *std::move(result);
  if (is_named_source(select.from)) {
    const NamedSource source = find_source(queries, select.from.name);
    if (const auto* table = std::get_if<TablePtr>(&source))
      return select_from_table(queries, select, **table);
    if (const auto* view = std::get_if<ViewPtr>(&source))
      if (const auto merged = inline_view(queries, **view, select)) return execute_select(queries, *merged);
  }
  return select_from_relation(queries, select, load_source(queries, select.from).relation);
}

}  // namespace vorlane
