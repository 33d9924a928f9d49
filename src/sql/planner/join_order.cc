#include "sql/planner/join_order.h"

#include <algorithm>
#include <cmath>
#include <list>
#include <numeric>
#include <optional>
#include <utility>

#include "base/ordered_set.h"
#include "sql/planner/column_condition.h"
#include "sql/value/row_sample.h"

namespace vorlane {
namespace {

using Order = std::vector<uint32_t>;

// What holds a source together with those that are there, the best first. By its key a row of them has one
// partner at most.
enum class Bond : uint8_t { IsThere, Key, Equality, Condition, None };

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

bool names_row_of(const JoinPlan& plan, uint32_t source, uint32_t parent) {
  return has_given_key(plan, parent, [&](uint32_t giver) { return giver == source; });
}

// The columns that must be equal by this condition. Nothing: it says something else.
std::optional<std::pair<uint32_t, uint32_t>> find_equal_columns(const Expr& condition) {
  const auto* equality = condition.as<BinaryExpr>();
  if (equality == nullptr || equality->op != BinOp::Eq) return std::nullopt;
  const auto *left = equality->left->as<InputRefExpr>(), *right = equality->right->as<InputRefExpr>();
  if (left == nullptr || right == nullptr) return std::nullopt;
  return std::pair(left->index, right->index);
}

bool is_equality(const JoinCondition& condition) {
  const auto* binary = condition.expr.as<BinaryExpr>();
  return binary != nullptr && binary->op == BinOp::Eq;
}

// The sources that an order has so far, and what holds the others together with them.
class JoinedSources {
 public:
  explicit JoinedSources(const JoinPlan& plan) : plan_(&plan), bonds_(plan.sources.size(), Bond::None) {}

  bool has(uint32_t source) const { return bonds_[source] == Bond::IsThere; }
  Bond bond_of(uint32_t source) const { return bonds_[source]; }

  void add(uint32_t added) {
    bonds_[added] = Bond::IsThere;
    for (const JoinPlan::Source& source : plan_->sources)
      for (const JoinCondition& condition : source.on)
        if (std::ranges::binary_search(condition.sources, added)) tie_last_of(condition);
    for (const JoinPlan::Link& link : plan_->links)
      if (link.from == added && bonds_[link.to] > Bond::Key &&
          has_given_key(*plan_, link.to, [this](uint32_t giver) { return has(giver); }))
        bonds_[link.to] = Bond::Key;
  }

 private:
  // The only source of a condition that is missing: with it, the condition can be tested.
  void tie_last_of(const JoinCondition& condition) {
    const auto is_missing = [this](uint32_t source) { return !has(source); };
    const auto last = std::ranges::find_if(condition.sources, is_missing);
    if (last == condition.sources.end() || std::any_of(last + 1, condition.sources.end(), is_missing)) return;
    bonds_[*last] = std::min(bonds_[*last], is_equality(condition) ? Bond::Equality : Bond::Condition);
  }

  const JoinPlan* plan_;
  std::vector<Bond> bonds_;  // by source
};

// What a run knows of its sources, and how many of their rows are equal in the columns that must be.
class SourceCounts {
 public:
  using Columns = std::vector<uint32_t>;

  // What two sources have in common.
  struct Tie {
    Columns columns = {}, of_other = {};
    double share = -1;       // of all pairs of their rows that are equal; below 0: not known yet
    bool names_row = false;  // of the other one, by its key
  };

  SourceCounts(const JoinPlan& plan, std::span<const SourceRows> rows) : plan_(plan), rows_(rows) {}

  const SourceRows& operator[](uint32_t source) const { return rows_[source]; }
  uint32_t size() const noexcept { return static_cast<uint32_t>(rows_.size()); }
  double count(uint32_t source) const { return static_cast<double>(rows_[source].count); }

  double all_rows() const {
    double all = 0;
    for (uint32_t source = 0; source < size(); ++source) all += count(source);
    return all;
  }

  // No columns: no equality ties them.
  const Tie& tie(uint32_t source, uint32_t other) {
    if (ties_.empty()) find_ties();
    Tie& tie = ties_[source * size() + other];
    if (tie.share < 0 && !tie.columns.empty()) {
      tie.names_row = names_row_of(plan_, source, other);
      tie.share = count_share(source, other, tie);
    }
    return tie;
  }

  // The share of two that name rows of a third one.
  double share_by(uint32_t source, const Tie& tie, uint32_t sibling, const Tie& of_sibling) {
    return count_share(source, tie.columns, sibling, of_sibling.columns);
  }

 private:
  void find_ties() {
    ties_.resize(size_t{size()} * size());
    for (const JoinPlan::Source& source : plan_.sources)
      for (const JoinCondition& condition : source.on) {
        const auto equal = find_equal_columns(condition.expr);
        if (!equal || condition.sources.size() != 2) continue;
        const uint32_t first = condition.sources.front(), second = condition.sources.back();
        const uint32_t of_first = std::min(equal->first, equal->second) - plan_.sources[first].first_column;
        const uint32_t of_second = std::max(equal->first, equal->second) - plan_.sources[second].first_column;
        add_columns(first, of_first, second, of_second);
        add_columns(second, of_second, first, of_first);
      }
  }

  void add_columns(uint32_t source, uint32_t column, uint32_t other, uint32_t of_other) {
    Tie& tie = ties_[source * size() + other];
    tie.columns.push_back(column);
    tie.of_other.push_back(of_other);
  }

  double count_share(uint32_t source, uint32_t other, const Tie& tie) {
    if (rows_[source].kept == nullptr || rows_[other].kept == nullptr) {
      if (tie.names_row) return 1 / std::max(count(other), 1.0);
      if (names_row_of(plan_, other, source)) return 1 / std::max(count(source), 1.0);
    }
    return count_share(source, tie.columns, other, tie.of_other);
  }

  // What is not read yet is taken to have each client as often as the other source does. Two sources may be
  // the same table, so each has rows of its own in the sample.
  double count_share(uint32_t source, const Columns& columns, uint32_t other, const Columns& of_other) {
    const bool is_kept = rows_[source].kept != nullptr, is_other_kept = rows_[other].kept != nullptr;
    if (!is_kept && !is_other_kept) return 1;
    const RowSample& one = is_kept ? sample(source, columns, source) : sample(other, of_other, source);
    return one.share_of_equals(is_other_kept ? sample(other, of_other, other)
                                             : sample(source, columns, other));
  }

  const RowSample& sample(uint32_t source, const Columns& columns, uint32_t seed) {
    for (const Sample& sample : samples_)
      if (sample.source == source && sample.seed == seed && sample.columns == columns) return sample.rows;
    const RowSample rows(*rows_[source].kept, columns, seed);
    return samples_.emplace_back(Sample{source, seed, columns, rows}).rows;
  }

  struct Sample {
    uint32_t source, seed;
    Columns columns;
    RowSample rows;
  };

  const JoinPlan& plan_;
  const std::span<const SourceRows> rows_;
  std::vector<Tie> ties_;  // of each source with each; empty until somebody asks
  std::list<Sample> samples_;
};

// An order in the making.
class Route {
 public:
  Route(const JoinPlan& plan, SourceCounts& rows, uint32_t first)
      : rows_(&rows), joined_(plan), made_(rows.count(first)) {
    order_.reserve(rows.size());
    order_.push_back(first);
    joined_.add(first);
  }

  const Order& order() const noexcept { return order_; }

  // About how many rows come out of the last join, and of all together.
  double made() const noexcept { return made_; }
  double pairs() const noexcept { return pairs_; }

  void add(uint32_t source) {
    made_ *= count_partners(source);
    pairs_ += made_;
    joined_.add(source);
    order_.push_back(source);
  }

  // Adds the others, each time the one with the best bond. False: it gives up, since that makes more pairs.
  bool link_others(double most_pairs) {
    while (!(pairs_ > most_pairs)) {
      if (order_.size() == rows_->size()) return true;
      add(find_next());
    }
    return false;
  }

 private:
  // Of several equalities, that by which a row has the fewest partners; of equals, the one with the fewest
  // rows.
  uint32_t find_next() {
    std::optional<uint32_t> best;
    for (uint32_t source = 0; source < rows_->size(); ++source)
      if (!joined_.has(source) && (!best || is_better(source, *best))) best = source;
    return *best;
  }

  bool is_better(uint32_t source, uint32_t other) {
    const Bond bond = joined_.bond_of(source);
    if (bond != joined_.bond_of(other)) return bond < joined_.bond_of(other);
    const double partners = bond == Bond::Equality ? count_partners(source) : 0;
    const double of_other = bond == Bond::Equality ? count_partners(other) : 0;
    return partners != of_other ? partners < of_other : rows_->count(source) < rows_->count(other);
  }

  double count_partners(uint32_t next) {
    const Bond bond = joined_.bond_of(next);
    if (bond == Bond::Key) return 1;
    return rows_->count(next) * (bond == Bond::Equality ? find_share(next) : 1);
  }

  // Of the sources that are there, the one that leaves the fewest partners tells.
  double find_share(uint32_t next) {
    double fewest = 1;
    for (const uint32_t other : order_)
      if (const SourceCounts::Tie& tie = rows_->tie(next, other); !tie.columns.empty())
        fewest = std::min(fewest, tie.names_row ? find_share_by(next, other, tie) : tie.share);
    return fewest;
  }

  // A school has ten courses, but a pupil meets a thousand where his school has most pupils and most courses.
  double find_share_by(uint32_t next, uint32_t parent, const SourceCounts::Tie& tie) {
    double most = tie.share;
    for (const uint32_t other : order_)
      if (const SourceCounts::Tie& same = rows_->tie(other, parent);
          same.names_row && same.of_other == tie.of_other)
        most = std::max(most, rows_->share_by(next, tie, other, same));
    return most;
  }

  SourceCounts* rows_;
  JoinedSources joined_;
  Order order_;
  double made_, pairs_ = 0;
};

Order written_order(const JoinPlan& plan) {
  Order order(plan.sources.size());
  std::iota(order.begin(), order.end(), 0);
  return order;
}

Route written_route(const JoinPlan& plan, SourceCounts& rows) {
  Route route(plan, rows, 0);
  for (uint32_t source = 1; source < rows.size(); ++source) route.add(source);
  return route;
}

// It must spare many pairs to keep the largest source, or to sort the rows back.
constexpr double kWorthwhile = 4;

// Whether these are far more than the sources have.
bool are_many(double rows, const SourceCounts& sources) { return rows > kWorthwhile * sources.all_rows(); }

// From `first`, whose rows need not be kept then, unless another one is far better.
Route linked_route(const JoinPlan& plan, uint32_t first, SourceCounts& rows) {
  Route best(plan, rows, first);
  best.link_others(INFINITY);
  if (rows[first].is_too_large || !are_many(best.pairs(), rows)) return best;
  for (uint32_t other = 0; other < rows.size(); ++other)
    if (Route route(plan, rows, other); route.link_others(best.pairs() / kWorthwhile))
      best = std::move(route);
  return best;
}

// Another order than the written one, where that is far better. Its rows are kept then, and sorted back, so
// they must not be many.
std::optional<Order> find_shorter_order(const JoinPlan& plan, SourceCounts& rows) {
  if (!plan.may_multiply) return std::nullopt;
  const Route written = written_route(plan, rows);
  if (!are_many(written.pairs(), rows)) return std::nullopt;
  const Route route = linked_route(plan, 0, rows);
  if (are_many(std::min(route.made(), written.made()), rows) ||
      route.pairs() >= written.pairs() / kWorthwhile)
    return std::nullopt;
  return route.order();
}

// How many sources nothing holds together with those before them.
size_t count_unlinked(const JoinPlan& plan, const Order& order) {
  JoinedSources joined(plan);
  size_t count = 0;
  for (const uint32_t source : order) {
    count += joined.bond_of(source) == Bond::None;
    joined.add(source);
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
    order = plan.order == JoinPlan::Order::Written ? written_order(plan)
                                                   : linked_route(plan, first, counts).order();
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
  const size_t unlinked = count_unlinked(plan, written_order(plan));
  if (unlinked == 1) return false;
  const std::vector<SourceRows> unknown(plan.sources.size());
  SourceCounts rows(plan, unknown);
  return count_unlinked(plan, linked_route(plan, 0, rows).order()) < unlinked;
}

bool may_multiply(const JoinPlan& plan) {
  JoinedSources joined(plan);
  uint32_t once = 0;  // each of its rows has come once at most
  for (uint32_t next = 1; next + 1 < plan.sources.size(); ++next) {
    joined.add(next - 1);
    if (joined.bond_of(next) == Bond::Key) continue;
    if (!names_row_of(plan, next, once)) return true;
    once = next;
  }
  return false;
}

}  // namespace vorlane
