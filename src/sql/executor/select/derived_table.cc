#include "sql/executor/select/derived_table.h"

#include "sql/executor/select/block_streams.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/planner/safe_condition.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {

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

StreamPtr select_through_derived_table(const QueryContext& queries, const SelectStmt& select) {
  const auto plain =
      any_child(select, expr_has_subquery) ? std::nullopt : as_filter(queries, *select.from.subquery);
  auto merged = plain ? merge_filter(plain->filter, select.from.name, select) : std::nullopt;
  if (!merged) return nullptr;
  const auto kept = std::make_shared<const SelectStmt>(*std::move(merged));
  // The rows keep the order that the inner block gives them, whichever index the outer one names.
  StreamPtr stream = select_over_table(queries, *kept, *plain->table, RowOrder::OfKey);
  stream->keep_alive(kept);
  // Other values may lead the inner block to an index with another order.
  if (any_expr(plain->filter, is_outer_value)) stream->limit_to_one_run();
  return stream;
}

}  // namespace vorlane
