#include "sql/executor/select/derived_table.h"

#include "sql/executor/select/block.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/executor/select/planned_join.h"
#include "sql/executor/select/select_from_table.h"
#include "sql/executor/select/source_name.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_select.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// The rows keep the order that the inner block gives them, whichever index the outer one names.
std::optional<Relation> select_merged(const QueryContext& queries, const SelectStmt& outer) {
  const auto plain = as_filter(queries, *outer.from.subquery);
  const auto merged = plain ? merge_filter(plain->filter, outer.from.name, outer) : std::nullopt;
  if (!merged) return std::nullopt;
  const TableSelect plan(*plain->table, *merged, SuppliedRows::of(queries.context), RowOrder::OfKey);
  return select_from_table(queries.txn, plan, queries.context);
}

Relation select_from_stream(const QueryContext& queries, const SelectStmt& outer,
                            const std::vector<SourceColumn>& columns, const BatchProducer& rows) {
  return SelectBlock(outer, columns, scope_of(columns), queries.context).run(rows);
}

Relation stream_table(const QueryContext& queries, const SelectStmt& outer, const SelectStmt& inner,
                      const TableSchema& table) {
  const TableSelect plan(table, inner, SuppliedRows::of(queries.context));
  return select_from_stream(queries, outer, plan.block.output, [&](const BatchSink& sink) {
    select_from_table(queries.txn, plan, queries.context, sink);
  });
}

Relation stream_join(const QueryContext& queries, const SelectStmt& outer, SelectStmt inner) {
  const PlannedJoin join(queries, inner);
  inner.where_clause = join.where();
  const SelectBlock block(inner, join.columns(), join.scope(), queries.context);
  return select_from_stream(queries, outer, block.output, [&](const BatchSink& sink) {
    block.run([&](const BatchSink& joined) { join.run(joined); }, sink);
  });
}

}  // namespace

std::optional<FilterView> as_filter(const QueryContext& queries, const DerivedTable& derived) {
  const SelectStmt* const filter =
      derived.lateral || !derived.query.ctes.empty() ? nullptr : find_plain_filter(derived.query.body);
  TablePtr table = filter != nullptr ? find_source_table(queries, filter->from.name) : nullptr;
  if (table == nullptr || !has_columns(*table, filter->columns)) return std::nullopt;
  if (const auto& where = filter->where_clause)
    if (!is_safe_condition(*where) ||
        !follows_key_order(plan_table_access(*table, &*where, queries.context), *table))
      return std::nullopt;
  return FilterView{*filter, std::move(table)};
}

std::optional<Relation> select_through_derived_table(const QueryContext& queries, const SelectStmt& select) {
  const SelectQuery& query = select.from.subquery->query;
  const auto* const inner = query.body.as<SelectStmt>();
  if (select.from.is_lateral() || !query.ctes.empty() || inner == nullptr ||
      any_child(*inner, expr_has_subquery) || any_child(select, expr_has_subquery))
    return std::nullopt;
  if (!inner->joins.empty()) return stream_join(queries, select, *inner);

  const TablePtr table = inner->from.is_named() ? find_source_table(queries, inner->from.name) : nullptr;
  if (table == nullptr) return std::nullopt;
  if (auto merged = select_merged(queries, select)) return merged;
  return stream_table(queries, select, *inner, *table);
}

}  // namespace vorlane
