#include "sql/planner/join_order.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <list>
#include <numeric>
#include <optional>
#include <ranges>
#include <utility>

#include "base/eager.h"
#include "base/ordered_set.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/equalities.h"
#include "sql/planner/join_keys.h"
#include "sql/planner/replace_columns.h"
#include "sql/planner/row_sample.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

using Order = std::vector<uint32_t>;

// What holds a source together with those that are there, the best first. By its key a row of them has one
// partner at most.
enum class Bond : uint8_t { IsThere, Key, Condition, None };

// Whether a whole key of a table must equal something of these sources.
template <class IsGiver>
bool has_given_key(const JoinPlan& plan, uint32_t source, const IsGiver& is_giver) {
  const auto is_given = [&](ColumnPosition column) {
    return std::ranges::any_of(plan.links, [&](const JoinPlan::Link& link) {
      return link.to == source && link.column == column && is_giver(link);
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
  return has_given_key(plan, parent, [&](const JoinPlan::Link& link) { return link.from == source; });
}

// Whether it says that a column equals an id, which no two rows of the source have.
bool names_id(const Expr& condition, const JoinPlan::Source& source) {
  const BinaryExpr* equality = as_equality(condition);
  if (equality == nullptr) return false;
  const auto *left = equality->left->as<InputRefExpr>(), *right = equality->right->as<InputRefExpr>();
  return left != nullptr && right != nullptr && (source.has_id(left->index) || source.has_id(right->index));
}

// One that only knows which source it adds.
JoinStep step_of(const JoinPlan& plan, uint32_t number) {
  const JoinPlan::Source& source = plan.sources[number];
  return {.source = number,
          .drops_partners = source.drops_partners,
          .first_column = source.first_column,
          .end_column = source.first_column + static_cast<uint32_t>(source.columns.size())};
}

// An equality with an id that no two rows of its side have, or an OR of such: that of the step's own source,
// or of the only one before it. To look up more only takes time, since an order has one id, whatever is said
// of its tenant, and its lines belong to no other order. May be null.
const JoinCondition* find_id(const JoinPlan& plan, const JoinStep& step, bool is_second) {
  for (const JoinCondition* condition : step.conditions) {
    if (condition->sources.size() != 2 || !std::ranges::binary_search(condition->sources, step.source))
      continue;
    const std::vector<const Expr*> parts = split_disjuncts(condition->expr);
    for (const uint32_t source : condition->sources) {
      const auto names_its_id = [&](const Expr* part) { return names_id(*part, plan.sources[source]); };
      if ((source == step.source || is_second) && std::ranges::all_of(parts, names_its_id)) return condition;
    }
  }
  return nullptr;
}

// The sources that an order has so far, and what holds the others together with them.
class JoinedSources {
 public:
  explicit JoinedSources(const JoinPlan& plan) : plan_(&plan), bonds_(plan.sources.size(), Bond::None) {}

  bool has(uint32_t source) const { return bonds_[source] == Bond::IsThere; }
  Bond bond_of(uint32_t source) const { return bonds_[source]; }

  // Whether the written joins give the same rows when this source comes next. Which partners a LEFT JOIN
  // finds for a row, or that it finds none, hangs on what its ON reads and on nothing else. So it may come as
  // soon as that is there, or later; and what reads its columns waits for it.
  bool may_add(uint32_t source) const {
    const auto is_ready = [&](uint32_t read) {
      return read == source || has(read) || (is_inner(type_of(source)) && is_inner(type_of(read)));
    };
    return is_behind_failures(source) &&
           std::ranges::all_of(plan_->sources[source].on, [&](const JoinCondition& condition) {
             return std::ranges::all_of(condition.sources, is_ready);
           });
  }

  void add(uint32_t added) {
    bonds_[added] = Bond::IsThere;
    for (const JoinPlan::Source& source : plan_->sources)
      for (const JoinCondition& condition : source.on)
        if (std::ranges::binary_search(condition.sources, added)) tie_last_of(condition);
    for (const JoinPlan::Link& link : plan_->links)
      if (link.from == added && bonds_[link.to] > Bond::Key &&
          has_given_key(*plan_, link.to, [this](const JoinPlan::Link& given) { return has(given.from); }))
        bonds_[link.to] = Bond::Key;
  }

 private:
  JoinType type_of(uint32_t source) const { return plan_->sources[source].type; }

  // Whether all joins written before it that may fail have been made: it might drop the rows for which they
  // do.
  bool is_behind_failures(uint32_t source) const {
    uint32_t end = source;
    while (end > 0 && plan_->sources[end - 1].has_safe_conditions()) --end;
    for (uint32_t before = 0; before < end; ++before)
      if (!has(before)) return false;
    return true;
  }

  // The only source of a condition that is missing: with it, the condition can be tested.
  void tie_last_of(const JoinCondition& condition) {
    const auto is_missing = [this](uint32_t source) { return !has(source); };
    const auto last = std::ranges::find_if(condition.sources, is_missing);
    if (last == condition.sources.end() || std::any_of(last + 1, condition.sources.end(), is_missing)) return;
    bonds_[*last] = std::min(bonds_[*last], Bond::Condition);
  }

  const JoinPlan* plan_;
  std::vector<Bond> bonds_;  // by source
};

// It must spare many pairs to keep the largest source, or to sort the rows back.
constexpr double kWorthwhile = unless_eager(4, 1);

// What a comparison leaves of all pairs, no sample tells.
constexpr double kShareOfRange = 0.1;

// What a run knows of its sources, and how many of their rows find each other by what must be equal.
class SourceCounts {
 public:
  // What two sources have in common.
  struct Tie {
    std::vector<const JoinCondition*> conditions = {};  // none: nothing is said of these two
    std::vector<Expr> keys = {}, of_other = {};  // by which a row of the source finds those of the other
    double share = -1;                           // of all pairs that do; below 0: not known yet
    std::vector<double> shares_by_sibling = {};  // the same
  };

  SourceCounts(const JoinPlan& plan, std::span<const SourceRows> rows, const StatementContext& context)
      : plan_(plan), rows_(rows), context_(context) {
    double most_pairs = 1;
    for (uint32_t source = 0; source < size(); ++source) {
      all_rows_ += count(source);
      most_pairs *= count_made(source, count(source));
    }
    may_be_many_ = are_many(most_pairs);
  }

  const SourceRows& operator[](uint32_t source) const { return rows_[source]; }
  uint32_t size() const noexcept { return static_cast<uint32_t>(rows_.size()); }
  double count(uint32_t source) const { return static_cast<double>(rows_[source].count); }

  // Whether these are far more than the sources have.
  bool are_many(double rows) const { return rows > kWorthwhile * all_rows_; }
  // Whether those of any order are. Else it is no use to count them.
  bool may_be_many() const noexcept { return may_be_many_; }

  // What a join makes of a row that has so many partners in the source. A LEFT JOIN keeps it without one.
  double count_made(uint32_t source, double partners) const {
    return keeps_unmatched_left_rows(plan_.sources[source].type) ? std::max(partners, 1.0) : partners;
  }

  // Whether two of its rows tell which rows before it have no partner.
  bool tells_by_ends(uint32_t source) const {
    return std::ranges::any_of(plan_.sources[source].on, &JoinCondition::ends_tell);
  }

  const Tie& tie(uint32_t source, uint32_t other) {
    if (ties_.empty()) find_ties();
    Tie& tie = ties_[source * size() + other];
    if (tie.share < 0 && !tie.conditions.empty()) weigh(source, other, tie);
    return tie;
  }

  // The share of two that equal the same of a third one; 0 where they do not.
  double share_by(uint32_t source, uint32_t parent, uint32_t sibling) {
    Tie& tie = ties_[source * size() + parent];
    tie.shares_by_sibling.resize(size(), -1);
    double& share = tie.shares_by_sibling[sibling];
    if (share < 0) {
      const Tie& same = this->tie(sibling, parent);
      share = same.of_other == tie.of_other ? count_share(source, tie.keys, sibling, same.keys) : 0;
    }
    return share;
  }

 private:
  void find_ties() {
    ties_.resize(size_t{size()} * size());
    for (uint32_t join = 1; join < size(); ++join)
      for (const JoinCondition& condition : plan_.sources[join].on) {
        // By `LEFT JOIN c ON a.x = b.x`, the rows of a and b do not find each other.
        if (condition.sources.size() != 2 || condition.sources.back() != join) continue;
        const uint32_t first = condition.sources.front(), second = condition.sources.back();
        ties_[first * size() + second].conditions.push_back(&condition);
        ties_[second * size() + first].conditions.push_back(&condition);
      }
  }

  // By what a step looks up that joins the source to the other one.
  void weigh(uint32_t source, uint32_t other, Tie& tie) {
    JoinStep step = step_of(plan_, source);
    step.conditions = tie.conditions;
    const JoinKeys found = JoinKeys::find(step);
    tie.share = found.look_ups.empty() ? kShareOfRange : 0;
    for (const std::vector<JoinKey>& look_up : found.look_ups) {
      tie.keys.clear();
      tie.of_other.clear();
      for (const JoinKey& key : look_up) {
        tie.keys.push_back(found.right[key.right]);
        tie.of_other.push_back(counted_from(plan_.sources[other].first_column, found.left[key.left]));
      }
      tie.share += share_by_look_up(source, tie.keys, other, tie.of_other);
    }
  }

  // By an id, each row of the other side has one partner at most. A sample may lack the one that most have.
  double share_by_look_up(uint32_t source, std::span<const Expr> keys, uint32_t other,
                          std::span<const Expr> of_other) {
    double most = 1;
    for (const auto& [side, its_keys] : {std::pair(source, keys), std::pair(other, of_other)})
      if (std::ranges::any_of(its_keys, [&](const Expr& key) { return is_id(key, side); }))
        most = std::min(most, 1 / std::max(count(side), 1.0));
    return most < 1.0 / kLeastSample ? most : std::min(most, count_share(source, keys, other, of_other));
  }

  bool is_id(const Expr& key, uint32_t side) const {
    const JoinPlan::Source& source = plan_.sources[side];
    const auto* column = key.as<InputRefExpr>();
    return column != nullptr && source.has_id(source.first_column + column->index);
  }

  // What is not read yet is taken to have each client as often as the other source does. Only a constant, as
  // in a part of an OR that says nothing of this source, is there in any row.
  double count_share(uint32_t source, std::span<const Expr> keys, uint32_t other,
                     std::span<const Expr> of_other) {
    const bool is_kept = rows_[source].kept != nullptr, is_other_kept = rows_[other].kept != nullptr;
    if (!is_kept && !is_other_kept) return 1;
    try {
      return share_of_equals(
          is_kept ? sample(source, keys, source) : sample(other, guess_keys(keys, of_other), source),
          is_other_kept ? sample(other, of_other, other) : sample(source, guess_keys(of_other, keys), other));
    } catch (const SqlError&) {  // a computed key fails for some row
      return kShareOfRange;
    }
  }

  static std::vector<Expr> guess_keys(std::span<const Expr> unread, std::span<const Expr> read) {
    std::vector<Expr> keys(read.begin(), read.end());
    for (size_t i = 0; i < keys.size(); ++i)
      if (unread[i].as<LiteralExpr>()) keys[i] = unread[i];
    return keys;
  }

  const RowSample& sample(uint32_t source, std::span<const Expr> keys, uint32_t seed) {
    for (const Sample& sample : samples_)
      if (sample.source == source && sample.seed == seed && std::ranges::equal(sample.keys, keys))
        return sample.rows;
    const RowEvaluator evaluate{context_, plan_.sources[source].scope};
    samples_.push_back(
        {source, seed, {keys.begin(), keys.end()}, sample_rows(*rows_[source].kept, keys, evaluate, seed)});
    return samples_.back().rows;
  }

  struct Sample {
    uint32_t source, seed;
    std::vector<Expr> keys;
    RowSample rows;
  };

  const JoinPlan& plan_;
  const std::span<const SourceRows> rows_;
  const StatementContext& context_;
  double all_rows_ = 0;
  bool may_be_many_ = false;
  std::vector<Tie> ties_;  // of each source with each; empty until somebody asks
  std::list<Sample> samples_;
};

// An order in the making.
class Route {
 public:
  Route(const JoinPlan& plan, SourceCounts& rows, uint32_t first)
      : rows_(&rows), joined_(plan), groups_(rows.size()), made_(rows.count(first)) {
    order_.reserve(rows.size());
    order_.push_back(first);
    std::iota(groups_.begin(), groups_.end(), 0);
    joined_.add(first);
  }

  const Order& order() const noexcept { return order_; }

  // About how many rows come out of the last join, and of all together. Few are not counted exactly.
  double made() const noexcept { return made_; }
  double pairs() const noexcept { return pairs_; }
  // Whether these may be far fewer, if nobody has read one of the sources yet.
  bool is_guessed() const noexcept { return is_guessed_; }
  // How many sources nothing holds together with those before them.
  size_t unlinked() const noexcept { return unlinked_; }

  void add(uint32_t source) {
    unlinked_ += joined_.bond_of(source) == Bond::None;
    made_ *= count_partners(source);
    pairs_ += made_;
    is_guessed_ |= rows_->are_many(made_) && joined_.bond_of(source) == Bond::Condition;
    if (rows_->may_be_many()) tie_together(source);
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
  // Of those with the same bond, the one of which a row has the fewest partners; of equals, the one with the
  // fewest rows.
  uint32_t find_next() {
    std::optional<uint32_t> best;
    for (uint32_t source = 0; source < rows_->size(); ++source)
      if (!joined_.has(source) && joined_.may_add(source) && (!best || is_better(source, *best)))
        best = source;
    return *best;
  }

  bool is_better(uint32_t source, uint32_t other) {
    const Bond bond = joined_.bond_of(source);
    if (bond != joined_.bond_of(other)) return bond < joined_.bond_of(other);
    const double partners = count_partners(source), of_other = count_partners(other);
    return partners != of_other ? partners < of_other : rows_->count(source) < rows_->count(other);
  }

  double count_partners(uint32_t next) {
    if (joined_.bond_of(next) == Bond::Key) return 1;
    if (rows_->tells_by_ends(next)) return 2;
    return rows_->count_made(next, rows_->count(next) * (rows_->may_be_many() ? find_share(next) : 1));
  }

  // Of sources that are tied together, the one that leaves the fewest partners tells. Each such group leaves
  // its part of what the others leave.
  double find_share(uint32_t next) {
    std::vector<double> fewest(rows_->size(), 1);
    for (const uint32_t other : order_)
      if (const SourceCounts::Tie& tie = rows_->tie(next, other); !tie.conditions.empty()) {
        const double share = tie.keys.empty() ? tie.share : find_share_by(next, other, tie.share);
        double& of_group = fewest[groups_[other]];
        of_group = std::min(of_group, share);
      }
    return std::reduce(fewest.begin(), fewest.end(), 1.0, std::multiplies());
  }

  void tie_together(uint32_t source) {
    for (const uint32_t other : order_)
      if (!rows_->tie(source, other).conditions.empty())
        std::ranges::replace(groups_, uint32_t{groups_[other]}, source);
  }

  // A school has ten courses, but a pupil meets a thousand where his school has most pupils and most courses.
  double find_share_by(uint32_t next, uint32_t parent, double share) {
    for (const uint32_t other : order_) share = std::max(share, rows_->share_by(next, parent, other));
    return share;
  }

  SourceCounts* rows_;
  JoinedSources joined_;
  Order order_;
  std::vector<uint32_t> groups_;  // by source: of those that are tied together
  double made_, pairs_ = 0;
  bool is_guessed_ = false;
  size_t unlinked_ = 0;
};

// What a key leads to comes as soon as it can. A row has one partner at most there, so all stay in the
// written order; and where a third of all tasks and of all members have -1 for "no project", these are gone
// before they meet each other.
Order written_order(const JoinPlan& plan) {
  Order order;
  const auto is_there = [&](uint32_t source) { return std::ranges::count(order, source) > 0; };
  const auto is_giver = [&](const JoinPlan::Link& link) { return link.is_transitive && is_there(link.from); };
  const auto is_led_to = [&](uint32_t source) {
    return !is_there(source) && has_given_key(plan, source, is_giver);
  };
  const auto sources = std::views::iota(0U, static_cast<uint32_t>(plan.sources.size()));
  while (order.size() < sources.size()) {
    const auto next = std::ranges::find_if(sources, is_led_to);
    order.push_back(next != sources.end() ? *next : *std::ranges::find_if_not(sources, is_there));
  }
  return order;
}

// Two sides of any join may change places. Among more sources, one begins that waits for no other.
bool may_begin(const JoinPlan& plan, uint32_t source) {
  return plan.sources.size() == 2 ||
         (is_inner(plan.sources[source].type) && JoinedSources(plan).may_add(source));
}

// From `first`, whose rows need not be kept then, unless another one is far better.
Route linked_route(const JoinPlan& plan, uint32_t first, SourceCounts& rows) {
  Route best(plan, rows, first);
  best.link_others(INFINITY);
  if (rows[first].is_too_large || !rows.are_many(best.pairs())) return best;
  for (uint32_t other = 0; other < rows.size(); ++other)
    if (may_begin(plan, other))
      if (Route route(plan, rows, other); route.link_others(best.pairs() / kWorthwhile))
        best = std::move(route);
  return best;
}

// The written order, unless another one is allowed and far better. Nothing where only the rows of the first
// source tell: to read these takes less than the pairs that it seems to make.
std::optional<Order> choose_order(const JoinPlan& plan, uint32_t first, const Order& written,
                                  SourceCounts& rows) {
  if (plan.order == JoinPlan::Order::Any) return linked_route(plan, first, rows).order();
  if (plan.order == JoinPlan::Order::Written) return written;
  size_t end = written.size();  // without the LEFT JOINs at the end, which no order spares
  while (end > 1 && !is_inner(plan.sources[written[end - 1]].type)) --end;
  Route as_written(plan, rows, 0);
  for (size_t i = 1; i < end; ++i) as_written.add(written[i]);
  if (!rows.are_many(as_written.pairs())) return written;
  if (as_written.is_guessed() && rows[0].kept == nullptr && !rows[0].is_too_large) return std::nullopt;
  for (size_t i = end; i < written.size(); ++i) as_written.add(written[i]);
  const Route route = linked_route(plan, 0, rows);
  const bool spares_pairs = kWorthwhile * (route.pairs() + route.made()) < as_written.pairs();
  // Fewer sources that nothing ties to the rows before them are better, too.
  const bool links_more = route.unlinked() < as_written.unlinked() && route.pairs() < as_written.pairs();
  return spares_pairs || links_more ? route.order() : written;
}

// After how many sources the rows of a shorter order are sorted back: where they are fewest, among the places
// behind which all others come as they are written. So no join behind it makes rows that LIMIT does not want.
uint32_t count_sorted_sources(const JoinPlan& plan, const Order& order, SourceCounts& rows) {
  auto least = static_cast<uint32_t>(order.size());
  while (least > 0 && order[least - 1] == least - 1) --least;
  uint32_t best = least;
  double fewest = INFINITY;
  Route route(plan, rows, order.front());
  for (uint32_t count = 2; least > 0 && count <= order.size(); ++count) {
    route.add(order[count - 1]);
    if (count < least || route.made() > fewest) continue;
    fewest = route.made();
    best = count;
  }
  return best;
}

JoinType mirrored(JoinType type) noexcept {
  if (type == JoinType::Left) return JoinType::Right;
  return type == JoinType::Right ? JoinType::Left : type;
}

// Each goes to the first step that has the source of its join and all that it reads. By `may_add`, those of a
// LEFT JOIN stay there, alone: it would keep the rows that other conditions are to drop. So what they ask of
// the first source alone, as `NEW.id > a.id` in a trigger, waits for the next inner join.
void place_conditions(const JoinPlan& plan, const Order& order, std::vector<JoinStep>& steps) {
  for (size_t step = 1; step < order.size(); ++step)
    steps[step].type =
        order[step] > 0 ? plan.sources[order[step]].type : mirrored(plan.sources[order.front()].type);
  for (uint32_t join = 1; join < order.size(); ++join)
    for (const JoinCondition& condition : plan.sources[join].on) {
      size_t step = order.size() - 1;
      while (step > 1 && order[step] != join && !std::ranges::binary_search(condition.sources, order[step]))
        --step;
      if (is_inner(plan.sources[join].type))
        while (!is_inner(steps[step].type)) ++step;
      steps[step].conditions.push_back(&condition);
    }
}

// From the last step to the first: a step hands on what the next one reads or hands on, but does not add.
void choose_columns(const JoinPlan& plan, std::vector<JoinStep>& steps) {
  std::vector<uint32_t> columns = plan.output;
  for (auto step = steps.rbegin(); step != steps.rend(); ++step) {
    if (step->restores_order)
      for (uint32_t number = plan.width; number < step->width; ++number) columns.push_back(number);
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

std::vector<JoinStep> arrange_steps(const JoinPlan& plan, uint32_t first, std::span<const SourceRows> rows,
                                    const StatementContext& context) {
  SourceCounts counts(plan, rows, context);
  const Order written = written_order(plan);
  const std::optional<Order> order = choose_order(plan, first, written, counts);
  if (!order) return {};
  const bool is_restored = plan.restores_order && *order != written;
  const uint32_t numbers = is_restored ? count_sorted_sources(plan, *order, counts) : 0;
  std::vector<JoinStep> steps;
  steps.reserve(order->size());
  for (const uint32_t number : *order) {
    JoinStep& step = steps.emplace_back(step_of(plan, number));
    step.number_column = plan.width + number;
    step.width = plan.width + numbers;
  }
  place_conditions(plan, *order, steps);
  if (numbers > 0)
    steps[numbers - 1].restores_order = true;
  else
    std::erase_if(steps, [&](const JoinStep& step) { return plan.sources[step.source].only_repeats_rows; });
  for (size_t i = 1; i < steps.size(); ++i) steps[i].id = find_id(plan, steps[i], i == 1);
  choose_columns(plan, steps);
  return steps;
}

double expect_joined_rows(const JoinPlan& plan, uint32_t first, std::span<const SourceRows> rows,
                          const StatementContext& context) {
  SourceCounts counts(plan, rows, context);
  return linked_route(plan, first, counts).made();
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
