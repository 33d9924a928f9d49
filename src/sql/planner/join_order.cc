#include "sql/planner/join_order.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "base/ordered_set.h"

namespace vorlane {
namespace {

using Order = std::vector<uint32_t>;

// What holds a source together with those that are there, the best first.
enum class Bond : uint8_t { PrimaryKey, Equality, Condition, None };

Bond find_bond(const JoinPlan& plan, uint32_t next, const std::vector<bool>& is_there) {
  const TablePtr& table = plan.sources[next].table;
  const auto is_given = [&](ColumnPosition column) {
    return std::ranges::any_of(plan.links, [&](const JoinPlan::Link& link) {
      return link.to == next && link.column == column && is_there[link.from];
    });
  };
  if (table != nullptr && std::ranges::all_of(table->primary_key, is_given)) return Bond::PrimaryKey;

  Bond bond = Bond::None;
  const auto is_missing = [&](uint32_t source) { return source != next && !is_there[source]; };
  for (const JoinPlan::Source& source : plan.sources)
    for (const JoinCondition& condition : source.on) {
      if (!std::ranges::binary_search(condition.sources, next) ||
          std::ranges::any_of(condition.sources, is_missing))
        continue;
      const auto* binary = condition.expr.as<BinaryExpr>();
      bond = std::min(bond, binary != nullptr && binary->op == BinOp::Eq ? Bond::Equality : Bond::Condition);
    }
  return bond;
}

Order written_order(const JoinPlan& plan) {
  Order order(plan.sources.size());
  std::iota(order.begin(), order.end(), 0);
  return order;
}

// Each time the source with the best bond; of equals, that with the fewest rows.
Order linked_order(const JoinPlan& plan, uint32_t first, std::span<const uint64_t> rows) {
  Order order = written_order(plan);
  std::swap(order.front(), order[first]);
  std::vector<bool> is_there(order.size());
  for (auto next = order.begin() + 1; next + 1 < order.end(); ++next) {
    is_there[next[-1]] = true;
    const auto rank = [&](uint32_t source) {
      return std::pair(find_bond(plan, source, is_there), rows[source]);
    };
    std::iter_swap(next, std::ranges::min_element(next, order.end(), {}, rank));
  }
  return order;
}

size_t count_unlinked(const JoinPlan& plan, const Order& order) {
  std::vector<bool> is_there(order.size());
  size_t count = 0;
  for (const uint32_t source : order) {
    count += find_bond(plan, source, is_there) == Bond::None;
    is_there[source] = true;
  }
  return count;
}

JoinType mirrored(JoinType type) noexcept {
  if (type == JoinType::Left) return JoinType::Right;
  return type == JoinType::Right ? JoinType::Left : type;
}

// In another order than the written one, each goes to the first step that has all its sources.
void place_conditions(const JoinPlan& plan, const Order& order, std::vector<JoinStep>& steps) {
  const bool is_as_written = std::ranges::is_sorted(order);
  for (size_t join = 1; join < order.size(); ++join) {
    steps[join].type = is_as_written ? plan.sources[join].type : mirrored(plan.sources[join].type);
    for (const JoinCondition& condition : plan.sources[join].on) {
      size_t step = is_as_written ? join : order.size() - 1;
      while (!is_as_written && step > 1 && !std::ranges::binary_search(condition.sources, order[step]))
        --step;
      steps[step].conditions.push_back(&condition);
    }
  }
}

// From the last step to the first: a step hands on what the next one reads or hands on, but does not add.
void choose_columns(const JoinPlan& plan, std::vector<JoinStep>& steps) {
  std::vector<uint32_t> columns = plan.output;
  for (uint32_t number = plan.width; number < steps.front().width; ++number) columns.push_back(number);
  for (auto step = steps.rbegin(); step != steps.rend(); ++step) {
    step->columns = columns;
    const std::vector<uint32_t>& outer = plan.sources[step->source].outer_columns;
    columns.insert(columns.end(), outer.begin(), outer.end());
    for (const JoinCondition* condition : step->conditions)
      columns.insert(columns.end(), condition->columns.begin(), condition->columns.end());
    std::erase_if(columns,
                  [&](uint32_t column) { return step->adds(column) || column == step->number_column; });
    make_ordered_set(columns);
  }
}

}  // namespace

std::vector<JoinStep> arrange_steps(const JoinPlan& plan, uint32_t first, std::span<const uint64_t> rows) {
  const Order order =
      plan.order == JoinPlan::Order::Written ? written_order(plan) : linked_order(plan, first, rows);
  const auto numbers = static_cast<uint32_t>(plan.order == JoinPlan::Order::Restored ? order.size() : 0);
  std::vector<JoinStep> steps;
  steps.reserve(order.size());
  for (const uint32_t number : order) {
    const JoinPlan::Source& source = plan.sources[number];
    steps.push_back({.source = number,
                     .first_column = source.first_column,
                     .end_column = source.first_column + static_cast<uint32_t>(source.columns.size()),
                     .number_column = plan.width + number,
                     .width = plan.width + numbers});
  }
  place_conditions(plan, order, steps);
  choose_columns(plan, steps);
  return steps;
}

bool multiplies_needlessly(const JoinPlan& plan) {
  if (plan.sources.size() == 2) return false;
  const size_t unlinked = count_unlinked(plan, written_order(plan));
  const std::vector<uint64_t> rows(plan.sources.size());
  return unlinked > 1 && count_unlinked(plan, linked_order(plan, 0, rows)) < unlinked;
}

}  // namespace vorlane
