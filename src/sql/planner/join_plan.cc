#include "sql/planner/join_plan.h"

#include <algorithm>
#include <utility>

#include "sql/eval/bind_names.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/fold_constants.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_select.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

using Sources = std::span<const std::vector<SourceColumn>>;

ColumnScope scope_of_first(Sources sources, size_t count) {
  std::vector<ScopeColumn> columns;
  for (const auto& source : sources.first(count))
    for (const SourceColumn& column : source) columns.push_back({column.name, column.collation});
  return ColumnScope(columns);
}

// Turns names into positions. False when there is one that means no column.
bool find_columns(Expr& expr, const ColumnScope& scope, SuppliedRows supplied) {
  if (expr.as<ColumnExpr>() || expr.as<QualifiedColumnExpr>()) {
    const uint32_t position = named_position(expr, scope, supplied);
    if (position >= scope.size()) return false;
    expr = InputRefExpr{position, scope.collation_of(position)};
    return true;
  }
  return !any_child(expr, [&](Expr& child) { return !find_columns(child, scope, supplied); });
}

// Whether it changes nothing beside other conditions.
bool is_always_true(const Expr& expr) {
  const auto* literal = expr.as<LiteralExpr>();
  if (literal == nullptr) return false;
  const ValueTag type = literal->value.tag();
  return (type == ValueTag::Integer || type == ValueTag::Boolean) && is_true(literal->value);
}

bool joins_all_pairs(JoinType type) noexcept { return type == JoinType::Inner || type == JoinType::Cross; }

// Whether leaving out rows of one side before the join is the same as leaving out what it makes of them.
bool passes_left_rows(JoinType type) noexcept { return joins_all_pairs(type) || type == JoinType::Left; }
bool passes_right_rows(JoinType type) noexcept { return joins_all_pairs(type) || type == JoinType::Right; }

// A part of an ON or of WHERE.
struct Condition {
  Expr expr;
  std::vector<uint32_t> sources;  // those that it reads, ascending
  bool is_safe;

  bool reads(uint32_t source) const { return std::ranges::binary_search(sources, source); }
};

// Moves each condition to where it first can be tested, and joins first what is linked:
//
//   before  FROM a, b, c WHERE a.x = c.x AND b.y = c.y AND a.n > 5 AND 1 / b.n > 0
//   after   FROM (a WHERE a.n > 5) JOIN c ON a.x = c.x JOIN b ON b.y = c.y WHERE 1 / b.n > 0
//
// The division may fail, so it stays. The rows are then sorted back into the order of a, b, c, unless they
// are only counted.
class JoinPlanner {
 public:
  JoinPlanner(const SelectStmt& select, Sources sources, const StatementContext& context)
      : select_(select),
        context_(context),
        steps_(sources.size()),
        scope_(scope_of_first(sources, sources.size())) {
    plan_.sources.resize(sources.size());
    for (uint32_t source = 0; source < sources.size(); ++source) {
      source_of_.insert(source_of_.end(), sources[source].size(), source);
      order_.push_back(source);
    }
  }

  std::optional<JoinPlan> plan(Sources sources, const ExpectRows& expect_rows) && {
    for (uint32_t join = 1; join < sources.size(); ++join)
      if (!add_on(join, sources)) return std::nullopt;
    if (select_.where_clause) add_where(*select_.where_clause);
    choose_order(expect_rows);
    make_steps();
    choose_columns();
    return std::move(plan_);
  }

 private:
  JoinType type_of(uint32_t join) const { return select_.joins[join - 1].join_type; }

  bool add_on(uint32_t join, Sources sources) {
    const std::optional<Expr>& on = select_.joins[join - 1].on_clause;
    if (!on) return true;
    if (expr_has_subquery(*on)) return false;
    const bool is_last = join + 1 == sources.size();
    const ColumnScope own_scope = is_last ? ColumnScope() : scope_of_first(sources, join + 1);
    const std::vector<const Expr*> conjuncts = split_conjuncts(*on);
    for (const Expr* conjunct : conjuncts) {
      auto condition = read_condition(*conjunct, is_last ? scope_ : own_scope);
      if (!condition) return false;
      // Alone it may be any value, beside others only a truth value.
      if (conjuncts.size() == 1 && !condition->is_safe && !gives_boolean(*conjunct)) return false;
      if (!condition->is_safe || !move_on(*condition, join)) steps_[join].push_back(*std::move(condition));
    }
    return true;
  }

  void add_where(const Expr& where) {
    std::vector<Expr> rest;
    const std::vector<const Expr*> conjuncts = split_conjuncts(where);
    for (const Expr* conjunct : conjuncts) {
      auto condition = read_condition(*conjunct, scope_);
      if (!condition || !condition->is_safe ||
          !move_down(*condition, static_cast<uint32_t>(steps_.size()) - 1))
        rest.push_back(*conjunct);
    }
    if (rest.size() == conjuncts.size())
      plan_.where = where;
    else if (!rest.empty())
      plan_.where = conjoin(std::move(rest));
  }

  // Nothing: it has a subquery, or a name that means no column.
  std::optional<Condition> read_condition(const Expr& conjunct, const ColumnScope& scope) const {
    if (expr_has_subquery(conjunct)) return std::nullopt;
    Condition condition{conjunct, {}, false};
    fold_constants(condition.expr, context_);
    condition.is_safe = is_safe_condition(condition.expr) || is_always_true(condition.expr);
    if (!find_columns(condition.expr, scope, SuppliedRows::of(context_))) return std::nullopt;
    any_expr(condition.expr, [&](const Expr& expr) {
      if (const auto* column = expr.as<InputRefExpr>();
          column != nullptr && column->index < source_of_.size())
        condition.sources.push_back(source_of_[column->index]);
      return false;
    });
    std::ranges::sort(condition.sources);
    condition.sources.erase(std::unique(condition.sources.begin(), condition.sources.end()),
                            condition.sources.end());
    return condition;
  }

  // Takes a part of an ON to where it can be applied earlier than with the whole ON; false when there is no
  // such place.
  bool move_on(Condition& condition, uint32_t join) {
    const JoinType type = type_of(join);
    if (joins_all_pairs(type)) return move_down(condition, join);
    if (condition.sources.empty()) return false;
    if (type == JoinType::Left && condition.sources.front() == join) {
      plan_.sources[join].conditions.push_back(std::move(condition.expr));
      return true;
    }
    return type == JoinType::Right && condition.sources.back() < join && move_down(condition, join - 1);
  }

  // Takes a condition on the rows that a join makes to where all its sources are together first. False when
  // an outer join on the way would make another thing of it.
  bool move_down(Condition& condition, uint32_t join) {
    if (condition.sources.empty()) return is_always_true(condition.expr);
    const uint32_t last = condition.sources.back();
    if (condition.sources.size() == 1) {
      if (!reaches(last, join)) return false;
      plan_.sources[last].conditions.push_back(std::move(condition.expr));
      return true;
    }
    if (!passes_down(join, last) || !joins_all_pairs(type_of(last))) return false;
    steps_[last].push_back(std::move(condition));
    return true;
  }

  // Whether what leaves out rows that `join` makes can do so before all joins from `join` to the one behind
  // `earlier`.
  bool passes_down(uint32_t join, uint32_t earlier) const {
    for (; join > earlier; --join)
      if (!passes_left_rows(type_of(join))) return false;
    return true;
  }

  // Whether it can do so when the source is read, if it looks at no other one.
  bool reaches(uint32_t source, uint32_t join) const {
    return passes_down(join, source) && (source == 0 || passes_right_rows(type_of(source)));
  }

  // A source that nothing links to those before it multiplies the rows. Where one that is linked could come
  // first, it does. Else the written order stays wherever it would have to be restored.
  void choose_order(const ExpectRows& expect_rows) {
    if (!may_reorder()) return;
    std::vector<Condition> conditions;
    for (std::vector<Condition>& step : steps_) {
      std::ranges::move(step, std::back_inserter(conditions));
      step.clear();
    }
    const bool is_seen = !ignores_row_order(select_);
    const size_t least_links = count_links(order_, conditions) + is_seen;
    if (least_links < order_.size()) {
      std::vector<uint32_t> order = linked_order(conditions, expect_rows);
      if (count_links(order, conditions) >= least_links) order_ = std::move(order);
    }
    plan_.has_row_numbers = is_seen && !std::ranges::is_sorted(order_);

    for (Condition& condition : conditions) {
      size_t last = order_.size() - 1;
      while (!condition.reads(order_[last])) --last;
      steps_[last].push_back(std::move(condition));
    }
  }

  bool may_reorder() const {
    const auto is_inner = [](const JoinClause& join) { return joins_all_pairs(join.join_type); };
    const auto may_wait = [](const std::vector<Condition>& step) {
      return std::ranges::all_of(
          step, [](const Condition& condition) { return condition.is_safe && !condition.sources.empty(); });
    };
    return steps_.size() > 2 && std::ranges::all_of(select_.joins, is_inner) &&
           std::ranges::all_of(steps_, may_wait);
  }

  // Whether a condition holds the next source together with those that are there.
  static bool is_linked(uint32_t next, const std::vector<bool>& is_there,
                        const std::vector<Condition>& conditions) {
    return std::ranges::any_of(conditions, [&](const Condition& condition) {
      return condition.reads(next) && std::ranges::all_of(condition.sources, [&](uint32_t source) {
               return source == next || is_there[source];
             });
    });
  }

  static size_t count_links(const std::vector<uint32_t>& order, const std::vector<Condition>& conditions) {
    std::vector<bool> is_there(order.size());
    size_t count = 0;
    for (const uint32_t source : order) {
      count += is_linked(source, is_there, conditions);
      is_there[source] = true;
    }
    return count;
  }

  std::vector<uint32_t> linked_order(const std::vector<Condition>& conditions,
                                     const ExpectRows& expect_rows) const {
    std::vector<uint64_t> rows;
    for (uint32_t source = 0; source < steps_.size(); ++source)
      rows.push_back(expect_rows(source, plan_.sources[source].conditions));
    std::vector<uint32_t> order;
    std::vector<bool> is_there(steps_.size());
    while (order.size() < steps_.size()) {
      // The best one is linked; of equals, it has the fewest rows.
      const auto rank = [&](uint32_t source) {
        return std::pair(!is_linked(source, is_there, conditions), rows[source]);
      };
      std::optional<uint32_t> best;
      for (uint32_t source = 0; source < steps_.size(); ++source)
        if (!is_there[source] && (!best || rank(source) < rank(*best))) best = source;
      order.push_back(*best);
      is_there[*best] = true;
    }
    return order;
  }

  void make_steps() {
    const bool is_as_written = std::ranges::is_sorted(order_);
    for (uint32_t step = 0; step < steps_.size(); ++step) {
      JoinPlan::Step& made = plan_.steps.emplace_back();
      made.source = order_[step];
      if (step > 0 && is_as_written) made.type = type_of(step);
      std::vector<Expr> conjuncts;
      for (Condition& condition : steps_[step]) {
        add_links(condition, step);
        conjuncts.push_back(std::move(condition.expr));
      }
      if (!conjuncts.empty()) made.condition = conjoin(std::move(conjuncts));
    }
  }

  void add_links(const Condition& condition, uint32_t join) {
    const auto* equality = condition.expr.as<BinaryExpr>();
    if (equality == nullptr || equality->op != BinOp::Eq || condition.sources.size() != 2) return;
    add_link(*equality->left, *equality->right, condition, join);
    add_link(*equality->right, *equality->left, condition, join);
  }

  void add_link(const Expr& side, const Expr& key, const Condition& condition, uint32_t join) {
    const auto* column = side.as<InputRefExpr>();
    if (column == nullptr) return;
    const uint32_t source = source_of_[column->index];
    const auto is_of_source = [&](const Expr& expr) {
      const auto* read = expr.as<InputRefExpr>();
      return read != nullptr && source_of_[read->index] == source;
    };
    if (!narrows(source, join) || any_expr(key, is_of_source) || find_volatile_call(key)) return;
    plan_.links.push_back(
        {column->index, condition.sources[condition.sources.front() == source ? 1 : 0], key});
  }

  // Whether rows of a source without a partner in a join make no result. Joins that can be made in any order
  // keep none.
  bool narrows(uint32_t source, uint32_t join) const {
    const JoinType type = type_of(join);
    if (source == join) return passes_left_rows(type);
    return passes_right_rows(type) && reaches(source, join - 1);
  }

  // Finds for each column the last step that reads it.
  void choose_columns() {
    const size_t end = steps_.size(), width = source_of_.size();
    std::vector<size_t> last_read(width);
    mark_block(last_read, end);
    for (size_t step = 1; step < end; ++step) {
      if (!plan_.steps[step].condition) continue;
      any_expr(*plan_.steps[step].condition, [&](const Expr& expr) {
        if (const auto* column = expr.as<InputRefExpr>(); column != nullptr && column->index < width)
          last_read[column->index] = std::max(last_read[column->index], step);
        return false;
      });
    }

    std::vector<bool> is_there(end);
    for (size_t step = 0; step < end; ++step) {
      is_there[plan_.steps[step].source] = true;
      for (uint32_t position = 0; position < width; ++position)
        if (is_there[source_of_[position]] && last_read[position] > step)
          plan_.steps[step].columns.push_back(position);
    }
    for (uint32_t position = 0; position < width; ++position)
      if (last_read[position] > 0) plan_.sources[source_of_[position]].columns.push_back(position);

    scope_.keep_columns(plan_.steps.back().columns);
    plan_.scope = std::move(scope_);
    if (plan_.has_row_numbers) add_row_numbers();
  }

  // What the block reads when all is joined.
  void mark_block(std::vector<size_t>& last_read, size_t end) const {
    const auto is_wildcard = [](const SelectColumn& item) { return item.kind != SelectColumn::Expression; };
    if (std::ranges::any_of(select_.columns, is_wildcard)) {
      std::ranges::fill(last_read, end);
      return;
    }
    // In subqueries as well: a name there can mean a column of this block.
    const auto mark = [&](const Expr& expr) {
      const uint32_t position = named_position(expr, scope_, SuppliedRows::of(context_));
      if (position < last_read.size()) last_read[position] = end;
      return false;
    };
    any_expr(select_.columns, mark);
    any_expr(plan_.where, mark);
    any_expr(select_.group_by, mark);
    any_expr(select_.having, mark);
    any_expr(select_.order_by, mark);
  }

  void add_row_numbers() {
    const auto width = static_cast<uint32_t>(source_of_.size());
    std::vector<bool> is_there(steps_.size());
    for (JoinPlan::Step& step : plan_.steps) {
      plan_.sources[step.source].columns.push_back(width + step.source);
      is_there[step.source] = true;
      for (uint32_t source = 0; source < is_there.size(); ++source)
        if (is_there[source]) step.columns.push_back(width + source);
    }
  }

  const SelectStmt& select_;
  const StatementContext& context_;
  std::vector<uint32_t> source_of_;            // by position
  std::vector<uint32_t> order_;                // in which the sources are joined
  std::vector<std::vector<Condition>> steps_;  // the conditions of each step
  ColumnScope scope_;                          // of all sources
  JoinPlan plan_;
};

}  // namespace

std::optional<JoinPlan> plan_join(const SelectStmt& select, Sources sources, const ExpectRows& expect_rows,
                                  const StatementContext& context) {
  return JoinPlanner(select, sources, context).plan(sources, expect_rows);
}

std::optional<Expr> find_early_conditions(const SelectStmt& select, size_t joins_done,
                                          const ColumnScope& scope, const StatementContext& context) {
  const auto passes = [](const JoinClause& join) { return passes_left_rows(join.join_type); };
  if (!select.where_clause || !std::ranges::all_of(std::span(select.joins).subspan(joins_done), passes))
    return std::nullopt;
  std::vector<Expr> early;
  for (const Expr* conjunct : split_conjuncts(*select.where_clause)) {
    if (expr_has_subquery(*conjunct)) continue;
    Expr condition = *conjunct;
    fold_constants(condition, context);
    if (Expr bound = condition;
        is_safe_condition(condition) && find_columns(bound, scope, SuppliedRows::of(context)))
      early.push_back(std::move(condition));
  }
  if (early.empty()) return std::nullopt;
  return conjoin(std::move(early));
}

}  // namespace vorlane
