#include "sql/executor/select/select_plan.h"

#include <algorithm>
#include <utility>

#include "sql/executor/join/keyed_reads.h"
#include "sql/tree/walk.h"

namespace vorlane {

SelectStmt behind_join(const SelectStmt& select, const JoinPlan& join) {
  SelectStmt rest = select;
  rest.where_clause = join.where;
  if (join.first_rows && join.first_rows->are_as_they_come()) rest.order_by.clear();
  return rest;
}

JoinSelect::JoinSelect(const SelectStmt& select, std::shared_ptr<const JoinPlan> plan, SuppliedRows supplied)
    : join(std::move(plan)),
      reads(std::make_shared<KeyedReads>(join)),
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

SelectPlan find_plan(const QueryContext& queries, const SelectStmt& block) {
  return queries.plans != nullptr ? queries.plans->find(block) : SelectPlan();
}

void keep_plan(const QueryContext& queries, const SelectStmt& block, SelectPlan plan) {
  if (queries.plans != nullptr) queries.plans->keep(block, std::move(plan));
}

}  // namespace vorlane
