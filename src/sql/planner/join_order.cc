#include "sql/planner/join_order.h"

#include <algorithm>
#include <compare>
#include <numeric>
#include <optional>
#include <tuple>
#include <utility>

#include "base/ordered_set.h"
#include "sql/planner/column_condition.h"
#include "sql/value/equal_rows.h"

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

// The source of which each row names one by its key.
std::optional<uint32_t> find_parent(const JoinPlan& plan, uint32_t next, const std::vector<bool>& is_there) {
  for (uint32_t source = 0; source < is_there.size(); ++source)
    if (is_there[source] && has_given_key(plan, source, [&](uint32_t giver) { return giver == next; }))
      return source;
  return std::nullopt;
}

Bond find_bond(const JoinPlan& plan, uint32_t next, const std::vector<bool>& is_there) {
  if (has_given_key(plan, next, [&](uint32_t source) { return is_there[source]; })) return Bond::Key;
  if (find_parent(plan, next, is_there)) return Bond::ForeignKey;
  const std::vector<const JoinCondition*> conditions = find_conditions(plan, next, is_there);
  if (conditions.empty()) return Bond::None;
  return std::ranges::any_of(conditions, is_equality) ? Bond::Equality : Bond::Condition;
}

Order written_order(const JoinPlan& plan) {
  Order order(plan.sources.size());
  std::iota(order.begin(), order.end(), 0);
  return order;
}

// The columns that must be equal by this condition. Nothing: it says something else.
std::optional<std::pair<uint32_t, uint32_t>> find_equal_columns(const Expr& condition) {
  const auto* equality = condition.as<BinaryExpr>();
  if (equality == nullptr || equality->op != BinOp::Eq) return std::nullopt;
  const auto *left = equality->left->as<InputRefExpr>(), *right = equality->right->as<InputRefExpr>();
  if (left == nullptr || right == nullptr) return std::nullopt;
  return std::pair(left->index, right->index);
}

// The columns of two sources that must be equal, in the same order.
struct EqualColumns {
  std::vector<uint32_t> of_next, of_other;
};

EqualColumns find_equal_columns(const JoinPlan& plan, uint32_t next, uint32_t other) {
  std::vector<bool> is_there(plan.sources.size());
  is_there[other] = true;
  const uint32_t begin = plan.sources[next].first_column, begin_of_other = plan.sources[other].first_column;
  EqualColumns found;
  for (const JoinCondition* condition : find_conditions(plan, next, is_there)) {
    auto columns = condition->sources.size() == 2 ? find_equal_columns(condition->expr) : std::nullopt;
    if (!columns) continue;
    if ((columns->first < columns->second) != (begin < begin_of_other))
      std::swap(columns->first, columns->second);
    found.of_next.push_back(columns->first - begin);
    found.of_other.push_back(columns->second - begin_of_other);
  }
  return found;
}

// What a run knows of its sources. How many partners the rows of two have is worked out once.
class SourceCounts {
 public:
  SourceCounts(const JoinPlan& plan, std::span<const SourceRows> rows)
      : plan_(plan), rows_(rows), partners_(rows.size() * rows.size(), -1) {}

  const SourceRows& operator[](uint32_t source) const { return rows_[source]; }
  size_t size() const noexcept { return rows_.size(); }

  double all_rows() const {
    double count = 0;
    for (const SourceRows& source : rows_) count += static_cast<double>(source.count);
    return count;
  }

  // How many partners a row of those that are there has by equalities alone: a client may have ten orders or a
  // million.
  double count_partners(uint32_t next, const std::vector<bool>& is_there) {
    auto fewest = static_cast<double>(rows_[next].count);
    for (uint32_t other = 0; other < size(); ++other)
      if (is_there[other]) fewest = std::min(fewest, count_partners(next, other));
    return fewest;
  }

 private:
  double count_partners(uint32_t next, uint32_t other) {
    double& partners = partners_[next * size() + other];
    if (partners < 0) partners = estimate_partners(next, other);
    return partners;
  }

  // What is there has each client as often as it says itself, or, before it is read, as the next source does.
  double estimate_partners(uint32_t next, uint32_t other) const {
    const auto count = static_cast<double>(rows_[next].count);
    const EqualColumns columns = find_equal_columns(plan_, next, other);
    if (rows_[next].kept == nullptr || columns.of_next.empty()) return count;
    const ColumnRows& rows = *rows_[next].kept;
    if (rows_[other].kept != nullptr)
      return count_equal_rows(rows, columns.of_next, *rows_[other].kept, columns.of_other);
    if (has_given_key(plan_, other, [&](uint32_t giver) { return giver == next; }))
      return count / static_cast<double>(std::max<uint64_t>(rows_[other].count, 1));
    return count_equal_rows(rows, columns.of_next, rows, columns.of_next);
  }

  const JoinPlan& plan_;
  const std::span<const SourceRows> rows_;
  std::vector<double> partners_;  // of a row of the second source in the first; below 0: not known yet
};

// Each time the source with the best bond. Of several equalities, that by which a row has the fewest
// partners; of equals, the one with the fewest rows.
Order link_from(const JoinPlan& plan, uint32_t first, SourceCounts& rows) {
  struct Candidate {
    double partners;
    uint64_t rows;
    Order::iterator place;
    bool operator<(const Candidate& other) const {
      return std::tie(partners, rows, place) < std::tie(other.partners, other.rows, other.place);
    }
  };
  Order order = written_order(plan);
  std::swap(order.front(), order[first]);
  std::vector<bool> is_there(order.size());
  std::vector<Candidate> candidates;
  for (auto next = order.begin() + 1; next + 1 < order.end(); ++next) {
    is_there[next[-1]] = true;
    Bond best = Bond::None;
    candidates.clear();
    for (auto source = next; source != order.end(); ++source) {
      Bond bond = find_bond(plan, *source, is_there);
      if (bond == Bond::ForeignKey && rows[*source].kept != nullptr) bond = Bond::Equality;
      if (bond < best) candidates.clear();
      best = std::min(best, bond);
      if (bond == best) candidates.push_back({0, rows[*source].count, source});
    }
    if (best == Bond::Equality && candidates.size() > 1)
      for (Candidate& candidate : candidates)
        candidate.partners = rows.count_partners(*candidate.place, is_there);
    std::iter_swap(next, std::min_element(candidates.begin(), candidates.end())->place);
  }
  return order;
}

// About how many rows come out of all steps together.
double count_pairs(const JoinPlan& plan, const Order& order, SourceCounts& rows) {
  std::vector<bool> is_there(order.size());
  is_there[order.front()] = true;
  auto made = static_cast<double>(rows[order.front()].count);
  double pairs = 0;
  for (const uint32_t source : std::span(order).subspan(1)) {
    const auto count = static_cast<double>(rows[source].count);
    const Bond bond = find_bond(plan, source, is_there);
    if (bond == Bond::ForeignKey)
      made *= count / std::max<uint64_t>(rows[*find_parent(plan, source, is_there)].count, 1);
    else if (bond == Bond::Equality)
      made *= rows.count_partners(source, is_there);
    else if (bond != Bond::Key)
      made *= count;
    pairs += made;
    is_there[source] = true;
  }
  return pairs;
}

// It must spare many pairs to keep the largest source, or to sort the rows back.
constexpr double kWorthwhile = 4;

// Whether an order makes far more pairs than there are rows.
bool is_long(double pairs, const SourceCounts& rows) { return pairs > kWorthwhile * rows.all_rows(); }

// From `first`, whose rows need not be kept then, unless another one is far better.
Order linked_order(const JoinPlan& plan, uint32_t first, SourceCounts& rows) {
  if (rows.size() == 2) return {first, 1 - first};
  Order best = link_from(plan, first, rows);
  double pairs = count_pairs(plan, best, rows);
  if (rows[first].is_too_large || !is_long(pairs, rows)) return best;
  for (uint32_t other = 0; other < rows.size(); ++other) {
    Order order = link_from(plan, other, rows);
    const double fewer = count_pairs(plan, order, rows);
    if (fewer >= pairs / kWorthwhile) continue;
    best = std::move(order);
    pairs = fewer;
  }
  return best;
}

// Another order than the written one, where that is far better. Its rows are kept then, and sorted back, so
// they must not be many.
std::optional<Order> find_shorter_order(const JoinPlan& plan, SourceCounts& rows) {
  if (!plan.may_multiply) return std::nullopt;
  const double pairs = count_pairs(plan, written_order(plan), rows);
  if (!is_long(pairs, rows)) return std::nullopt;
  Order order = linked_order(plan, 0, rows);
  const double fewer = count_pairs(plan, order, rows);
  if (is_long(fewer, rows) || fewer >= pairs / kWorthwhile) return std::nullopt;
  return order;
}

// How many sources nothing holds together with those before them.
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

// An equality with an id that no two rows of its side have, or an OR of such: that of the step's own source,
// or of the only one before it. To look up more only takes time, since an order has one id, whatever is said
// of its tenant, and its lines belong to no other order. May be null.
const JoinCondition* find_id(const JoinPlan& plan, std::span<const JoinStep> before, const JoinStep& step) {
  const auto is_id_of = [&](uint32_t column, uint32_t number) {
    const JoinPlan::Source& source = plan.sources[number];
    return source.table != nullptr &&
           source.table->primary_key == std::vector{ColumnPosition(column - source.first_column)};
  };
  for (const JoinCondition* condition : step.conditions) {
    if (condition->sources.size() != 2 || !std::ranges::binary_search(condition->sources, step.source))
      continue;
    const std::vector<const Expr*> parts = split_disjuncts(condition->expr);
    for (const uint32_t source : condition->sources) {
      const auto names_id = [&](const Expr* part) {
        const auto columns = find_equal_columns(*part);
        return columns && (is_id_of(columns->first, source) || is_id_of(columns->second, source));
      };
      if ((source == step.source || before.size() == 1) && std::ranges::all_of(parts, names_id))
        return condition;
    }
  }
  return nullptr;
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
  SourceCounts counts(plan, rows);
  std::optional<Order> order = find_shorter_order(plan, counts);
  const bool restores = order || plan.order == JoinPlan::Order::Restored;
  if (!order)
    order = plan.order == JoinPlan::Order::Written ? written_order(plan) : linked_order(plan, first, counts);
  const auto numbers = static_cast<uint32_t>(restores ? order->size() : 0);
  std::vector<JoinStep> steps;
  steps.reserve(order->size());
  for (const uint32_t number : *order) {
    const JoinPlan::Source& source = plan.sources[number];
    steps.push_back({.source = number,
                     .first_column = source.first_column,
                     .end_column = source.first_column + static_cast<uint32_t>(source.columns.size()),
                     .number_column = plan.width + number,
                     .width = plan.width + numbers});
  }
  place_conditions(plan, *order, steps);
  for (size_t i = 1; i < steps.size(); ++i) steps[i].id = find_id(plan, std::span(steps).first(i), steps[i]);
  choose_columns(plan, steps);
  return steps;
}

bool leads_to_one_row(const JoinPlan& plan, uint32_t from, uint32_t to) {
  return has_given_key(plan, to, [&](uint32_t giver) { return giver == from; });
}

bool multiplies_unlinked(const JoinPlan& plan) {
  const std::vector<SourceRows> rows(plan.sources.size());
  SourceCounts unknown(plan, rows);
  const size_t unlinked = count_unlinked(plan, written_order(plan));
  return unlinked > 1 && count_unlinked(plan, linked_order(plan, 0, unknown)) < unlinked;
}

}  // namespace vorlane
