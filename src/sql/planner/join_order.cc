#include "sql/planner/join_order.h"

#include <algorithm>
#include <compare>
#include <functional>
#include <numeric>
#include <utility>

#include "base/ordered_set.h"
#include "sql/value/rows_per_value.h"

namespace vorlane {
namespace {

using Order = std::vector<uint32_t>;

// What holds a source together with those that are there, the best first. By its key a row of them has one
// partner at most; by a foreign key each of its rows has, as a line of an order.
enum class Bond : uint8_t { Key, ForeignKey, Equality, Condition, None };

// Whether a whole key of a table must equal something of these sources.
template <class IsGiver>
bool has_given_key(const JoinPlan& plan, uint32_t source, const IsGiver& is_giver) {
  const auto is_given = [&](ColumnPosition column) {
    return std::ranges::any_of(plan.links, [&](const JoinPlan::Link& link) {
      return link.to == source && link.column == column && is_giver(link.from);
    });
  };
  const auto is_given_key = [&](const IndexDef& index) {
    return index.unique && index.is_plain() && std::ranges::all_of(index.keys, [&](const IndexKey& key) {
             return is_given(std::get<KeyColumn>(key).position);
           });
  };
  const TablePtr& table = plan.sources[source].table;
  return table != nullptr && (std::ranges::all_of(table->primary_key, is_given) ||
                              std::ranges::any_of(table->indexes, is_given_key));
}

// Those that can be tested as soon as the source joins the others.
std::vector<const JoinCondition*> find_conditions(const JoinPlan& plan, uint32_t next,
                                                  const std::vector<bool>& is_there) {
  std::vector<const JoinCondition*> conditions;
  const auto is_missing = [&](uint32_t source) { return source != next && !is_there[source]; };
  for (const JoinPlan::Source& source : plan.sources)
    for (const JoinCondition& condition : source.on)
      if (std::ranges::binary_search(condition.sources, next) &&
          std::ranges::none_of(condition.sources, is_missing))
        conditions.push_back(&condition);
  return conditions;
}

bool is_equality(const JoinCondition* condition) {
  const auto* binary = condition->expr.as<BinaryExpr>();
  return binary != nullptr && binary->op == BinOp::Eq;
}

Bond find_bond(const JoinPlan& plan, uint32_t next, const std::vector<bool>& is_there) {
  if (has_given_key(plan, next, [&](uint32_t source) { return is_there[source]; })) return Bond::Key;
  for (uint32_t source = 0; source < is_there.size(); ++source)
    if (is_there[source] && has_given_key(plan, source, [&](uint32_t giver) { return giver == next; }))
      return Bond::ForeignKey;
  const std::vector<const JoinCondition*> conditions = find_conditions(plan, next, is_there);
  if (conditions.empty()) return Bond::None;
  return std::ranges::any_of(conditions, is_equality) ? Bond::Equality : Bond::Condition;
}

Order written_order(const JoinPlan& plan) {
  Order order(plan.sources.size());
  std::iota(order.begin(), order.end(), 0);
  return order;
}

// How many partners a row has by equalities alone: a client may have ten orders or a million.
uint64_t count_partners(const JoinPlan& plan, uint32_t next, const std::vector<bool>& is_there,
                        const ColumnRows& rows) {
  const JoinPlan::Source& source = plan.sources[next];
  std::vector<uint32_t> columns;
  for (const JoinCondition* condition : find_conditions(plan, next, is_there))
    for (const uint32_t column : condition->columns)
      if (is_equality(condition) && column - source.first_column < source.columns.size())
        columns.push_back(column - source.first_column);
  return count_rows_per_value(rows, columns);
}

// A source that may come next. The least is the best.
struct Candidate {
  Bond bond;
  uint64_t partners;  // of a row of those before it
  uint64_t rows;
  Order::iterator place;

  auto operator<=>(const Candidate&) const = default;
};

struct LinkedOrder {
  Order sources;
  double pairs = 0;  // at least about so many rows come out of its steps, all together
};

// Each time the best source for those before it.
LinkedOrder link_from(const JoinPlan& plan, uint32_t first, std::span<const SourceRows> rows) {
  LinkedOrder order{written_order(plan)};
  std::swap(order.sources.front(), order.sources[first]);
  std::vector<bool> is_there(order.sources.size());
  auto made = static_cast<double>(rows[first].count);
  std::vector<Candidate> candidates;
  for (auto next = order.sources.begin() + 1; next != order.sources.end(); ++next) {
    is_there[next[-1]] = true;
    candidates.clear();
    for (auto source = next; source != order.sources.end(); ++source) {
      const auto [count, kept, is_too_large] = rows[*source];
      Bond bond = find_bond(plan, *source, is_there);
      if (bond == Bond::ForeignKey && kept != nullptr) bond = Bond::Equality;  // the rows tell more
      candidates.push_back({bond, bond > Bond::Equality ? count : 1, count, source});
    }
    const Bond best = std::ranges::min(candidates, {}, &Candidate::bond).bond;
    std::erase_if(candidates, [&](const Candidate& candidate) { return candidate.bond != best; });
    if (best == Bond::Equality && candidates.size() > 1)
      for (Candidate& candidate : candidates)
        if (const ColumnRows* kept = rows[*candidate.place].kept)
          candidate.partners = count_partners(plan, *candidate.place, is_there, *kept);
    const Candidate chosen = std::ranges::min(candidates);
    made *= static_cast<double>(chosen.partners);
    order.pairs += made;
    std::iter_swap(next, chosen.place);
  }
  return order;
}

// From `first`, whose rows need not be kept then, unless they would meet far more others than there are.
Order linked_order(const JoinPlan& plan, uint32_t first, std::span<const SourceRows> rows) {
  constexpr double kPairsForKeeping = 4;
  if (rows.size() == 2) return {first, 1 - first};
  double most = 0;
  for (const SourceRows& source : rows) most += kPairsForKeeping * static_cast<double>(source.count);
  LinkedOrder best = link_from(plan, first, rows);
  for (uint32_t other = 0; other < rows.size() && best.pairs > most && !rows[first].is_too_large; ++other)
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
  // Beside other columns that must be equal, those that are tested anyway only take time.
  const auto is_key = [](const JoinCondition* part) {
    const auto* binary = is_equality(part) && !part->is_repeated ? part->expr.as<BinaryExpr>() : nullptr;
    return binary != nullptr && part->sources.size() == 2 && binary->left->as<InputRefExpr>() &&
           binary->right->as<InputRefExpr>();
  };
  for (JoinStep& step : steps)
    if (std::ranges::any_of(step.conditions, is_key))
      std::erase_if(step.conditions, std::mem_fn(&JoinCondition::is_repeated));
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
    if (source.table != nullptr && source.table->primary_key.size() == 1)
      steps.back().key_column = source.first_column + source.table->primary_key.front();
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
