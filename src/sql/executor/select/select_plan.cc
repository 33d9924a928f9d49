#include "sql/executor/select/select_plan.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/ordered_set.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

WantedRows find_wanted_rows(const TableSchema& table, const PreparedSelect& rest, SuppliedRows supplied) {
  WantedRows wanted{.where = rest.plain_condition ? &*rest.plain_condition : nullptr,
                    .columns = find_block_columns(rest.select, table, supplied)};
  if (!wanted.columns) return wanted;
  std::vector<ColumnPosition>& columns = *wanted.columns;
  std::ranges::copy(rest.slot_columns(), std::back_inserter(columns));
  if (rest.select.where_clause)
    std::ranges::copy(expr_column_positions(*rest.select.where_clause, table), std::back_inserter(columns));
  make_ordered_set(columns);
  return wanted;
}

}  // namespace

TableSelectWithSlots::TableSelectWithSlots(const TableSchema& table,
                                           std::shared_ptr<const PreparedSelect> prepared,
                                           SuppliedRows supplied)
    : rest(std::move(prepared)), read(table, find_wanted_rows(table, *rest, supplied), supplied) {}

SelectStmt behind_join(const SelectStmt& select, const JoinPlan& join) {
  SelectStmt rest = select;
  rest.where_clause = join.where;
  return rest;
}

JoinSelect::JoinSelect(const SelectStmt& select, std::shared_ptr<const JoinPlan> plan, SuppliedRows supplied)
    : join(std::move(plan)),
      rest(behind_join(select, *join)),
      block(rest, join->columns, join->scope, supplied, join->columns.size()) {}

SelectPlans::SelectPlans(const Statement& statement) { add_blocks(statement); }

// Expressions are not looked into: a subquery runs as a copy of its block.
template <class Node>
void SelectPlans::add_blocks(const Node& node) {
  if constexpr (std::is_same_v<Node, SelectStmt>) entries_.push_back({&node});
  if constexpr (!std::is_same_v<Node, Expr>)
    for_each_child(node, [this](const auto& child) { add_blocks(child); });
}

SelectPlan SelectPlans::find(const SelectStmt& block) const {
  const auto entry = std::ranges::find(entries_, &block, &Entry::block);
  if (entry == entries_.end()) return {};
  const std::lock_guard lock(mutex_);
  return entry->plan;
}

void SelectPlans::keep(const SelectStmt& block, SelectPlan plan) {
  const auto entry = std::ranges::find(entries_, &block, &Entry::block);
  if (entry == entries_.end()) return;
  const std::lock_guard lock(mutex_);
  std::swap(entry->plan, plan);
}

}  // namespace vorlane
