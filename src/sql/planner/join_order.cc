#include "sql/planner/join_order.h"

#include <algorithm>
#include <compare>
#include <numeric>
#include <optional>
#include <utility>

#include "base/ordered_set.h"
#include "sql/value/alike_rows.h"

namespace vorlane {
namespace {

using Order = std::vector<uint32_t>;

// What holds a source together with those that are there, the best first. By its key a row of them has one
// partner at most; by a foreign key each of its rows has, as a line of an order.
enum class Bond : uint8_t { PrimaryKey, ForeignKey, Equality, Condition, None };

// Whether the whole key of a table must equal something of the sources that are there.
template <class IsThere>
bool has_given_key(const JoinPlan& plan, uint32_t source, const IsThere& is_there) {
  const TablePtr& table = plan.sources[source].table;
  const auto is_given = [&](ColumnPosition column) {
    return std::ranges::any_of(plan.links, [&](const JoinPlan::Link& link) {
      return link.to == source && link.column == column && is_there(link.from);
    });
  };
  return table != nullptr && std::ranges::all_of(table->primary_key, is_given);
}

Bond find_bond(const JoinPlan& plan, uint32_t next, const std::vector<bool>& is_there) {
  const auto was_there = [&](uint32_t source) { return is_there[source]; };
  if (has_given_key(plan, next, was_there)) return Bond::PrimaryKey;
  const auto will_be_there = [&](uint32_t source) { return source == next || is_there[source]; };
  const auto leads_to_key = [&](const JoinPlan::Link& link) {
    return link.from == next && is_there[link.to] && has_given_key(plan, link.to, will_be_there) &&
           std::ranges::count(plan.sources[link.to].table->primary_key, link.column) > 0;
  };
  if (std::ranges::any_of(plan.links, leads_to_key)) return Bond::ForeignKey;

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

// The least is the best.
struct Candidate {
  Bond bond;
  uint64_t partners;  // that a row of those before it may have
  uint64_t rows;

  auto operator<=>(const Candidate&) const = default;
};

// Where its rows are there, they tell how many have an equality in common: a customer may have ten orders or
// a million.
Candidate weigh(const JoinPlan& plan, uint32_t next, const std::vector<bool>& is_there,
                const SourceRows& rows) {
  const Bond bond = find_bond(plan, next, is_there);
  if (bond == Bond::PrimaryKey) return {bond, 1, rows.count};
  if (bond > Bond::Equality || rows.kept == nullptr) return {bond, rows.count, rows.count};
  std::vector<uint32_t> columns;
  for (const JoinPlan::Link& link : plan.links)
    if (link.to == next && is_there[link.from]) columns.push_back(link.column);
  return {Bond::Equality, 1 + count_alike(*rows.kept, columns), rows.count};
}

struct LinkedOrder {
  Order sources;
  double pairs = 0;  // about so many rows come out of its steps, all together
};

// Each time the best source for those before it.
LinkedOrder link_from(const JoinPlan& plan, uint32_t first, std::span<const SourceRows> rows) {
  LinkedOrder order{written_order(plan)};
  std::swap(order.sources.front(), order.sources[first]);
  std::vector<bool> is_there(order.sources.size());
  auto made = static_cast<double>(rows[first].count);
  for (auto next = order.sources.begin() + 1; next != order.sources.end(); ++next) {
    is_there[next[-1]] = true;
    std::optional<Candidate> best;
    for (auto source = next; source != order.sources.end(); ++source)
      if (const Candidate candidate = weigh(plan, *source, is_there, rows[*source]);
          !best || candidate < *best) {
        best = candidate;
        std::iter_swap(next, source);
      }
    made *= static_cast<double>(best->partners);
    order.pairs += made;
  }
  return order;
}

// From `first`, whose rows need not be kept then, unless they would meet far more others than there are.
Order linked_order(const JoinPlan& plan, uint32_t first, std::span<const SourceRows> rows) {
  constexpr double kPairsForKeeping = 4;
  if (rows.size() == 2) return {first, 1 - first};
  if (!rows[first].has_room) return link_from(plan, first, rows).sources;
  double most = 0;
  for (const SourceRows& source : rows) most += kPairsForKeeping * static_cast<double>(source.count);
  LinkedOrder best = link_from(plan, first, rows);
  for (uint32_t other = 0; other < rows.size() && best.pairs > most; ++other)
    if (LinkedOrder order = link_from(plan, other, rows); order.pairs < best.pairs / kPairsForKeeping)
      best = std::move(order);
  return best.sources;
}

// How many sources nothing holds together with those before them, and how many no key does.
std::pair<size_t, size_t> count_loose(const JoinPlan& plan, const Order& order) {
  std::vector<bool> is_there(order.size());
  size_t unlinked = 0, without_key = 0;
  for (const uint32_t source : order) {
    const Bond bond = find_bond(plan, source, is_there);
    unlinked += bond == Bond::None;
    without_key += bond > Bond::ForeignKey;
    is_there[source] = true;
  }
  return {unlinked, without_key};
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

std::vector<JoinStep> arrange_steps(const JoinPlan& plan, uint32_t first, std::span<const SourceRows> rows) {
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
  const std::vector<SourceRows> unknown(plan.sources.size());
  return count_loose(plan, linked_order(plan, 0, unknown)) < count_loose(plan, written_order(plan));
}

}  // namespace vorlane
