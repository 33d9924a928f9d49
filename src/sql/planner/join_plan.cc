#include "sql/planner/join_plan.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <numeric>
#include <utility>

#include "base/ascii.h"
#include "base/ordered_set.h"
#include "sql/eval/bind_names.h"
#include "sql/eval/comparison.h"
#include "sql/eval/stands_still.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/equalities.h"
#include "sql/planner/fold_constants.h"
#include "sql/planner/join_order.h"
#include "sql/planner/null_rejection.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/replace_columns.h"
#include "sql/planner/row_order.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/table_select.h"
#include "sql/planner/wanted_rows.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// Turns the names that mean columns into positions, outside of subqueries.
void find_columns(Expr& expr, const ColumnScope& scope, SuppliedRows supplied) {
  if (const uint32_t position = named_position(expr, scope, supplied); position < scope.size())
    expr = InputRefExpr{position, scope.collation_of(position)};
  else
    for_each_child(expr, [&](Expr& child) { find_columns(child, scope, supplied); });
}

// Of a condition that never fails.
bool is_always_true(const Expr& condition) {
  const auto* literal = condition.as<LiteralExpr>();
  return literal != nullptr && is_true(literal->value);
}

// Whether it is compared byte by byte with a column of that kind.
bool is_bytewise(const Expr& operand) {
  return effective_collation(operand, {}).value_or(Collation::Binary) == Collation::Binary;
}

const BinaryExpr* as_equality(const JoinCondition& condition) {
  const auto* binary = condition.expr.as<BinaryExpr>();
  return binary != nullptr && binary->op == BinOp::Eq ? binary : nullptr;
}

// Whether two equalities say the same. Which operand comes first may decide how texts compare.
bool are_same(const BinaryExpr& one, const BinaryExpr& other) {
  return one == other || (*one.left == *other.right && *one.right == *other.left &&
                          resolve_comparison_collation(*one.left, *one.right, {}) ==
                              resolve_comparison_collation(*other.left, *other.right, {}));
}

// The equalities that are true wherever a condition is.
std::vector<const BinaryExpr*> find_equalities(const Expr& condition) {
  const auto* binary = condition.as<BinaryExpr>();
  if (binary == nullptr) return {};
  if (binary->op == BinOp::Eq) return {binary};
  if (binary->op != BinOp::And && binary->op != BinOp::Or) return {};
  check_stack();
  auto found = find_equalities(*binary->left);
  const auto others = find_equalities(*binary->right);
  if (binary->op == BinOp::And)
    found.insert(found.end(), others.begin(), others.end());
  else
    std::erase_if(found, [&](const BinaryExpr* one) {
      return std::ranges::none_of(others, [&](const BinaryExpr* other) { return are_same(*one, *other); });
    });
  return found;
}

JoinType without_unmatched_left_rows(JoinType type) noexcept {
  if (!keeps_unmatched_left_rows(type)) return type;
  return type == JoinType::Left ? JoinType::Inner : JoinType::Right;
}
JoinType without_unmatched_right_rows(JoinType type) noexcept {
  if (!keeps_unmatched_right_rows(type)) return type;
  return type == JoinType::Right ? JoinType::Inner : JoinType::Left;
}

// Moves each condition to where it first can be tested:
//
//   before  FROM a, b WHERE a.x = b.x AND a.n > 5 AND 1 / b.n > 0
//   after   FROM (a WHERE a.n > 5) JOIN b ON a.x = b.x WHERE 1 / b.n > 0
//
// The division may fail, so it stays. A join has the number of the source that it adds.
class JoinPlanner {
 public:
  JoinPlanner(const SelectStmt& select, std::vector<JoinItem> items, const StatementContext& context)
      : select_(select),
        context_(context),
        supplied_(SuppliedRows::of(context)),
        scope_(scope_of_items(items)),
        filters_(items.size()) {
    for (JoinItem& item : items) add_source(std::move(item));
  }

  JoinPlan plan() && {
    read_conditions();
    for (uint32_t join = 1; join < count(); ++join) write_equalities(join);
    add_implied_keys();
    for (uint32_t join = 1; join < count(); ++join) {
      for (const JoinCondition& condition : plan_.sources[join].on) add_links(condition, join);
      add_bounds(join);
    }
    pass_constants_on();
    choose_order();
    std::erase_if(plan_.links, [this](const JoinPlan::Link& link) { return tells_nothing(link); });
    plan_.result_may_fail = result_may_fail();
    plan_.first_rows = find_first_rows();
    choose_columns();
    for (uint32_t source = 0; source < count(); ++source) finish_source(source);
    return std::move(plan_);
  }

 private:
  uint32_t count() const noexcept { return static_cast<uint32_t>(plan_.sources.size()); }
  JoinType type_of(uint32_t join) const { return plan_.sources[join].type; }
  bool is_lateral(uint32_t source) const { return plan_.sources[source].kind == JoinItem::Lateral; }

  void add_source(JoinItem item) {
    const uint32_t number = count();
    JoinPlan::Source& source = plan_.sources.emplace_back(JoinPlan::Source{std::move(item), plan_.width});
    if (number > 0) source.type = select_.joins[number - 1].join_type;
    plan_.width += static_cast<uint32_t>(source.columns.size());
    source_of_.resize(plan_.width, number);
    std::ranges::copy(source.known_columns(number), std::back_inserter(known_));

    if (from_item(select_, number).is_lateral() || any_child(source.where, expr_has_parameter))
      plan_.lasts = Lasts::OneRun;
  }

  void read_conditions() {
    for (uint32_t join = 1; join < count(); ++join) read_on(join);
    // A name that means nothing is reported, however few rows the other conditions would leave.
    if (has_unknown_name_) {
      plan_.where = select_.where_clause;
      return;
    }
    const std::vector<const Expr*> conjuncts =
        select_.where_clause ? split_conjuncts(*select_.where_clause) : std::vector<const Expr*>();
    std::vector<JoinCondition> where;
    for (const Expr* conjunct : conjuncts) where.push_back(read_condition(*conjunct, scope_));
    trust_indexes(where);
    std::vector<JoinCondition> safe_parts = find_safe_parts(where);
    simplify_outer_joins(where);
    simplify_outer_joins(safe_parts);
    for (uint32_t join = 1; join < count(); ++join) {
      for (JoinCondition& part : find_safe_parts(plan_.sources[join].on)) move_on(part, join);
      for (JoinCondition& condition : std::exchange(plan_.sources[join].on, {}))
        if (!condition.is_safe || !move_on(condition, join))
          plan_.sources[join].on.push_back(std::move(condition));
    }
    for (JoinCondition& part : safe_parts) move_down(part, count() - 1);
    add_where(conjuncts, std::move(where));
  }

  // What an index has worked out for every row of its table fails for none. That only counts where nothing
  // else may fail: else the index would decide for which rows that does.
  void trust_indexes(std::vector<JoinCondition>& where) {
    std::vector<JoinCondition*> unsafe;
    const auto note = [&](JoinCondition& condition) {
      if (!condition.is_safe) unsafe.push_back(&condition);
    };
    std::ranges::for_each(where, note);
    for (JoinPlan::Source& source : plan_.sources) std::ranges::for_each(source.on, note);
    if (!std::ranges::all_of(unsafe, [&](const JoinCondition* one) { return is_worked_out(one->expr); }))
      return;
    for (JoinCondition* condition : unsafe) condition->is_safe = true;
  }

  bool is_worked_out(Expr condition) const {
    if (expr_has_subquery(condition) || has_unknown_name(condition)) return false;
    std::vector<KnownColumn> known = known_;
    for (uint32_t source = 0; source < count(); ++source)
      if (plan_.sources[source].table != nullptr && !may_lack_rows(source))
        name_worked_out(condition, source, known);
    return is_safe_condition(condition, known);
  }

  void name_worked_out(Expr& expr, uint32_t number, std::vector<KnownColumn>& known) const {
    const auto name_parts = [&](Expr& child) { name_worked_out(child, number, known); };
    if (is_disjunction(expr)) return for_each_child(expr, name_parts);
    if (expr.as<InputRefExpr>() || !reads(expr, number)) return;
    const JoinPlan::Source& source = plan_.sources[number];
    const auto is_of_other = [&](const Expr& node) {
      const auto* read = node.as<InputRefExpr>();
      return read != nullptr && (read->index >= source_of_.size() || source_of_[read->index] != number);
    };
    std::optional<ValueTag> type;
    if (!any_expr(expr, is_of_other)) {
      const Expr written = with_column_names(counted_from(source.first_column, expr), *source.table);
      type = TreeKeys::of(*source.table).find_worked_out(written);
    }
    if (!type) return for_each_child(expr, name_parts);
    expr = InputRefExpr{static_cast<uint32_t>(known.size())};
    known.push_back({.made_type = *type});
  }

  // Whether an outer join may put NULLs in the place of a row.
  bool may_lack_rows(uint32_t source) const {
    if (source > 0 && keeps_unmatched_left_rows(type_of(source))) return true;
    for (uint32_t join = source + 1; join < count(); ++join)
      if (keeps_unmatched_right_rows(type_of(join))) return true;
    return false;
  }

  // An outer join need not keep rows without a partner that a later condition drops:
  //
  //   before  o LEFT JOIN c ON c.id = o.cid LEFT JOIN d ON d.id = c.did WHERE d.name LIKE 'N7%'
  //   after   o JOIN c ON c.id = o.cid JOIN d ON d.id = c.did WHERE d.name LIKE 'N7%'
  void simplify_outer_joins(const std::vector<JoinCondition>& where) {
    for (const JoinCondition& condition : where) drop_unmatched_rows(condition, count());
    for (uint32_t join = count() - 1; join > 0; --join)
      if (!keeps_unmatched_left_rows(type_of(join)))
        for (const JoinCondition& condition : plan_.sources[join].on) drop_unmatched_rows(condition, join);
  }

  // Of the joins before `end`, whose rows pass the condition only where it is true.
  void drop_unmatched_rows(const JoinCondition& condition, uint32_t end) {
    for (const uint32_t source : condition.sources) {
      const auto is_of_source = [&](uint32_t column) { return source_of_[column] == source; };
      if (!condition.is_safe || source >= end || !rejects_nulls(condition.expr, is_of_source)) continue;
      for (uint32_t join = std::max(source, 1U); join < end; ++join) {
        JoinType& type = plan_.sources[join].type;
        type = join == source ? without_unmatched_left_rows(type) : without_unmatched_right_rows(type);
      }
    }
  }

  void read_on(uint32_t join) {
    const std::optional<Expr>& on = select_.joins[join - 1].on_clause;
    if (!on) return;
    JoinPlan::Source& source = plan_.sources[join];
    const bool is_last = join + 1 == count();
    if (!is_last) source.scope = scope_of_items(std::span(plan_.sources).first(join + 1));
    const std::vector<const Expr*> conjuncts = split_conjuncts(*on);
    for (const Expr* conjunct : conjuncts) {
      JoinCondition& condition =
          source.on.emplace_back(read_condition(*conjunct, is_last ? scope_ : source.scope));
      if (conjuncts.size() == 1 && !condition.is_safe)
        condition.expr = as_truth_value(std::move(condition.expr));
      const bool has_subquery = expr_has_subquery(condition.expr);
      if (!has_subquery && !any_expr(condition.expr, is_name)) continue;
      if (is_last) source.scope = scope_;
      has_unknown_name_ |= !has_subquery && has_unknown_name(condition.expr);
    }
  }

  void add_where(const std::vector<const Expr*>& conjuncts, std::vector<JoinCondition> where) {
    std::vector<Expr> rest;
    const bool is_like_on = says_what_on_would(where);
    for (size_t i = 0; i < where.size(); ++i) {
      plan_.where_may_fail |= !where[i].is_safe;
      plan_.rest_may_fail |= !where[i].is_safe && !expr_has_subquery(where[i].expr);
      if (!where[i].is_safe) note_search(where[i]);
      const bool may_move = where[i].is_safe || is_like_on;
      if (!may_move || !move_down(where[i], count() - 1)) rest.push_back(*conjuncts[i]);
    }
    if (rest.size() == conjuncts.size())
      plan_.where = select_.where_clause;
    else if (!rest.empty())
      plan_.where = conjoin(std::move(rest));
  }

  // Whether all that a WHERE says of two sources together is an equality that may fail. ON would do so for
  // the same pairs, and looks up its keys: FROM o a, o b WHERE b.id = a.id + 1.
  bool says_what_on_would(const std::vector<JoinCondition>& where) const {
    const auto is_about_both = [](const JoinCondition& condition) { return condition.sources.size() == 2; };
    const auto equality = std::ranges::find_if(where, is_about_both);
    return count() == 2 && !is_lateral(1) && plan_.sources[1].on.empty() && equality != where.end() &&
           as_equality(*equality) != nullptr && !expr_has_subquery(equality->expr) &&
           !has_unknown_name(equality->expr) && std::ranges::all_of(where, [&](const JoinCondition& other) {
             return &other == &*equality || (other.is_safe && !is_about_both(other));
           });
  }

  void note_search(const JoinCondition& condition) {
    if (condition.sources.size() != 1 || has_unknown_name(condition.expr) ||
        !may_be_safe(condition.expr, known_))
      return;
    JoinPlan::Source& source = plan_.sources[condition.sources.front()];
    if (source.kind == JoinItem::Made && reaches(condition.sources.front(), count() - 1))
      source.searches.push_back(counted_from(source.first_column, condition.expr));
  }

  JoinCondition read_condition(const Expr& conjunct, const ColumnScope& scope) {
    JoinCondition condition{conjunct};
    if (!expr_has_subquery(conjunct)) {
      find_columns(condition.expr, scope, supplied_);
      fold(condition.expr);
      const bool is_truth = condition.expr.as<LiteralExpr>() && is_truth_value(condition.expr);
      condition.is_safe =
          is_truth || (is_safe_condition(condition.expr, known_) && !has_unknown_name(condition.expr));
    }
    find_sources(condition, scope);
    return condition;
  }

  void find_sources(JoinCondition& condition, const ColumnScope& scope) const {
    add_read_columns(condition.expr, scope, condition.columns);
    make_ordered_set(condition.columns);
    for (const uint32_t column : condition.columns) condition.sources.push_back(source_of_[column]);
    make_ordered_set(condition.sources);
  }

  // A condition that may fail is tested behind the joins. What is true wherever it is, and cannot fail, is
  // tested before them as well.
  std::vector<JoinCondition> find_safe_parts(const std::vector<JoinCondition>& where) const {
    std::vector<JoinCondition> parts;
    for (const JoinCondition& condition : where) {
      if (condition.is_safe) add_common_equalities(condition.expr, parts);
      if (condition.is_safe || expr_has_subquery(condition.expr) || has_unknown_name(condition.expr))
        continue;
      auto part = find_safe_part(condition.expr, known_);
      if (!part) continue;
      add_common_equalities(*part, parts);
      find_sources(parts.emplace_back(JoinCondition{.expr = *std::move(part), .is_safe = true}), scope_);
    }
    return parts;
  }

  // An OR can only be tested where all its tables are together. What is equal in each of its sides joins them
  // by their keys before:
  //
  //   a.x = b.x AND a.y = c.y AND b.n = 1 OR a.x = b.x AND a.y = c.y AND c.n = 2
  //
  // An ON that may fail would meet other pairs then.
  void add_common_equalities(const Expr& condition, std::vector<JoinCondition>& parts) const {
    if (!is_disjunction(condition) || !are_safe(1, count())) return;
    for (const BinaryExpr* equality : find_equalities(condition))
      find_sources(parts.emplace_back(JoinCondition{.expr = *equality, .is_safe = true}), scope_);
  }

  bool has_unknown_name(const Expr& condition) const {
    return any_expr(condition, [&](const Expr& expr) { return is_name(expr) && !supplied_.have(expr); });
  }

  // What another run has otherwise stays where it hinders nothing.
  void fold(Expr& condition) {
    const auto is_of_run = [&](const Expr& expr) { return expr.as<ParameterExpr>() || supplied_.have(expr); };
    if (is_safe_condition(condition, known_)) {
      if (!any_expr(condition, is_of_run)) fold_constants(condition, context_);
      return;
    }
    const Expr written = condition;
    fold_constants(condition, context_);
    if (condition != written) plan_.lasts = Lasts::OneRun;
  }

  // In subqueries as well: a name there can mean a column of this block.
  template <class Node>
  void add_read_columns(const Node& node, const ColumnScope& scope, std::vector<uint32_t>& columns) const {
    any_expr(node, [&](const Expr& expr) {
      const auto* column = expr.as<InputRefExpr>();
      const uint32_t position = column != nullptr ? column->index : named_position(expr, scope, supplied_);
      if (position < scope.size())
        columns.push_back(position);
      else if (const auto* name = expr.as<QualifiedColumnExpr>())
        add_columns_of_aliased_table(*name, scope, columns);
      return false;
    });
  }

  // A subquery may call a table by its own name although it has an alias.
  void add_columns_of_aliased_table(const QualifiedColumnExpr& name, const ColumnScope& scope,
                                    std::vector<uint32_t>& columns) const {
    for (uint32_t source = 0; source < count(); ++source) {
      const FromItem& item = from_item(select_, source);
      if (!item.alias || !equals_ignore_case(item.name, name.table)) continue;
      const uint32_t position = scope.find_qualified(ascii_lower(*item.alias), name.column);
      if (position < scope.size()) columns.push_back(position);
    }
  }

  // Takes a part of an ON to where it can be applied earlier than with the whole ON; false when there is no
  // such place.
  bool move_on(JoinCondition& condition, uint32_t join) {
    const JoinType type = type_of(join);
    if (is_always_true(condition.expr)) return true;
    // A constant that is not true leaves no row of the source that the join adds.
    const bool is_of_source =
        condition.sources.empty() ? !any_expr(condition.expr, is_name) : condition.sources.front() == join;
    if (is_of_source && passes_left_rows(type) && !is_lateral(join)) {
      filters_[join].push_back(std::move(condition.expr));
      return true;
    }
    if (is_inner(type)) return move_down(condition, join);
    return type == JoinType::Right && !condition.sources.empty() && condition.sources.back() < join &&
           move_down(condition, join - 1);
  }

  // Takes a condition on the rows that a join makes to where all its sources are together first. False when
  // an outer join on the way would make another thing of it.
  bool move_down(JoinCondition& condition, uint32_t join) {
    if (condition.sources.empty()) return is_always_true(condition.expr);
    const uint32_t last = condition.sources.back();
    if (condition.sources.size() == 1 && !is_lateral(last)) {
      if (!reaches(last, join)) return false;
      filters_[last].push_back(std::move(condition.expr));
      return true;
    }
    if (!passes_down(join, last) || !is_inner(type_of(last))) return false;
    plan_.sources[last].on.push_back(std::move(condition));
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
    return passes_down(join, source) && passes_right_rows(type_of(source));
  }

  // Whether nothing can fail in the joins from `begin` to before `end`.
  bool are_safe(uint32_t begin, uint32_t end) const {
    for (uint32_t join = begin; join < end; ++join)
      if (is_lateral(join) || !plan_.sources[join].has_safe_conditions()) return false;
    return true;
  }

  // What must equal a reference is one, too: where p.id = m.project AND m.project = t.project, p.id =
  // t.project. So a row that names no parent can go before it meets others like it, whichever comes first.
  void add_implied_keys() {
    if (count() < 3 || !are_safe(1, count()) || !has_only_inner_joins()) return;
    std::vector<std::pair<uint32_t, uint32_t>> equal;
    for (JoinPlan::Source& source : plan_.sources)
      for (JoinCondition& condition : source.on)
        if ((condition.is_transitive = equates_values(condition))) {
          equal.emplace_back(condition.columns.front(), condition.columns.back());
          equal.emplace_back(condition.columns.back(), condition.columns.front());
        }
    const auto is_id = [&](uint32_t column) { return plan_.sources[source_of_[column]].has_id(column); };
    const auto name = [&](uint32_t column) { return InputRefExpr{column, scope_.collation_of(column)}; };
    for (size_t i = 0; i < equal.size(); ++i)
      for (size_t j = 0; j < equal.size(); ++j) {
        const auto [key, reference] = equal[i];
        const auto [same, sibling] = equal[j];
        if (same != reference || !is_id(key) || is_id(reference) || is_id(sibling) ||
            source_of_[key] == source_of_[sibling] || std::ranges::count(equal, std::pair(key, sibling)) > 0)
          continue;
        equal.emplace_back(key, sibling);
        JoinCondition implied{binary(name(key), BinOp::Eq, name(sibling)), {}, {}, true, true};
        find_sources(implied, scope_);
        move_down(implied, count() - 1);
      }
  }

  // Whether it says that two columns are equal of which equal values are the same.
  bool equates_values(const JoinCondition& condition) const {
    const BinaryExpr* equality = as_equality(condition);
    return equality != nullptr && equality->left->as<InputRefExpr>() && equality->right->as<InputRefExpr>() &&
           condition.columns.size() == 2 &&
           known_[condition.columns.front()].type() == known_[condition.columns.back()].type() &&
           std::ranges::all_of(condition.columns, [&](uint32_t column) {
             return equals_only_itself(known_[column], scope_.collation_of(column));
           });
  }

  // Where another condition may fail, it does so for all pairs that no plain `=` refuses.
  void write_equalities(uint32_t join) {
    if (!plan_.sources[join].has_safe_conditions()) return;
    for (JoinCondition& condition : plan_.sources[join].on)
      condition.expr = with_equalities(std::move(condition.expr));
  }

  // Each part of an OR must lead to rows of the same source: ON m.id = f.sender OR m.id = f.receiver.
  void add_links(const JoinCondition& condition, uint32_t join) {
    if (condition.sources.size() != 2 || is_lateral(join) || expr_has_subquery(condition.expr) ||
        !comes_first(condition, join))
      return;
    const std::vector<const Expr*> parts = split_disjuncts(condition.expr);
    for (const uint32_t to : condition.sources) {
      JoinPlan::EitherLink links;
      for (const Expr* part : parts)
        if (auto link = find_link_in(*part, to, condition, join)) links.push_back(*std::move(link));
      if (links.size() < parts.size()) continue;
      if (links.size() == 1 && has_column(links.front()))
        plan_.links.push_back(std::move(links.front()));
      else if (plan_.sources[to].table != nullptr)
        plan_.either_links.push_back(std::move(links));
    }
  }

  // By an equality that is true wherever this part of a condition is.
  std::optional<JoinPlan::Link> find_link_in(const Expr& part, uint32_t to, const JoinCondition& condition,
                                             uint32_t join) const {
    for (const BinaryExpr* equality : find_equalities(part))
      for (const auto& [side, key] :
           {std::pair(&equality->left, &equality->right), std::pair(&equality->right, &equality->left)})
        if (auto link = find_link(**side, **key, to, condition, join)) return link;
    return std::nullopt;
  }

  // Whether nothing that may fail is evaluated for the pairs that an equality refuses: `JoinKeys` says so.
  bool comes_first(const JoinCondition& condition, uint32_t join) const {
    const BinaryExpr* equality = as_equality(condition);
    if (equality == nullptr) return plan_.sources[join].has_safe_conditions();
    const auto all_others = [&](auto test) {
      return std::ranges::all_of(plan_.sources[join].on, [&](const JoinCondition& other) {
        return &other == &condition || test(other);
      });
    };
    if (all_others(std::mem_fn(&JoinCondition::is_safe))) return true;
    const bool has_columns = equality->left->as<InputRefExpr>() && equality->right->as<InputRefExpr>();
    return condition.sources.back() == join &&
           (has_columns || all_others([](const JoinCondition& other) { return !as_equality(other); }));
  }

  // ON x.sent >= m.sent AND x.sent < m.sent + 7 tells the first and the last row of x that is of use. What
  // may fail is tested on fewer pairs then. So where any condition may, only those over the same two sources
  // make bounds, and nothing may fail but their keys: these are all worked out first.
  void add_bounds(uint32_t join) {
    const std::vector<JoinCondition>& on = plan_.sources[join].on;
    const auto unsafe = std::ranges::find(on, false, &JoinCondition::is_safe);
    for (uint32_t to = 0; to <= join; ++to) {
      std::vector<JoinPlan::Bound> bounds;
      bool adds_failure = false;
      for (const JoinCondition& condition : on) {
        const bool counts = unsafe == on.end() || condition.sources == unsafe->sources;
        const size_t added = counts ? add_bounds(condition, to, join, bounds) : 0;
        adds_failure |= !condition.is_safe && (added == 0 || added < find_orders(condition.expr).size());
      }
      if (!adds_failure) std::ranges::move(bounds, std::back_inserter(plan_.bounds));
    }
  }

  // What an order says of one of its two sources. Gives the number of bounds.
  size_t add_bounds(const JoinCondition& condition, uint32_t to, uint32_t join,
                    std::vector<JoinPlan::Bound>& bounds) const {
    if (plan_.sources[to].table == nullptr || condition.sources.size() != 2 || is_lateral(join) ||
        expr_has_subquery(condition.expr))
      return 0;
    const size_t before = bounds.size();
    const auto add = [&](const Expr& side, const Expr& key, BinOp op) {
      auto link = find_link(side, key, to, condition, join);
      if (link && has_column(*link)) bounds.push_back({*std::move(link), op});
    };
    for (const auto& [low, high] : find_orders(condition.expr)) {
      add(low, high, BinOp::LtEq);
      add(high, low, BinOp::GtEq);
    }
    return bounds.size() - before;
  }

  std::optional<JoinPlan::Link> find_link(const Expr& side, const Expr& key, uint32_t to,
                                          const JoinCondition& condition, uint32_t join) const {
    const uint32_t from = condition.sources[condition.sources.front() == to ? 1 : 0];
    if (!reads(side, to) || reads(side, from) || reads(key, to)) return std::nullopt;
    // Where an outer join puts NULLs in the place of a row, an expression may make any key of them.
    const bool has_all_keys = key.as<InputRefExpr>() || from == join || reaches(from, join - 1);
    if (is_lateral(to) || is_lateral(from) || !narrows(to, join) || !has_all_keys ||
        any_expr(key, is_volatile))
      return std::nullopt;
    const JoinPlan::Source& source = plan_.sources[to];
    JoinPlan::Link link{.to = to,
                        .column = ColumnScope::kMissing,
                        .side = counted_from(source.first_column, side),
                        .from = from,
                        .key = counted_from(plan_.sources[from].first_column, key),
                        .is_transitive = condition.is_transitive};
    const bool is_plain = effective_collation(side, {}) == Collation::Binary && is_bytewise(key);
    if (const auto* column = link.side.as<InputRefExpr>(); column != nullptr && is_plain)
      link.column = column->index;
    if (source.table != nullptr) link.side = with_column_names(std::move(link.side), *source.table);
    // What may fail is worked out for no row that need not meet the condition.
    if (!has_column(link) &&
        (!condition.is_safe || source.table == nullptr || !find_computed(side, key, link)))
      return std::nullopt;
    return link;
  }

  // Whether it leads to a column of the source itself.
  bool has_column(const JoinPlan::Link& link) const {
    return link.column < plan_.sources[link.to].columns.size();
  }

  // Finds what an index computes, or a text under another collation than its column's.
  bool find_computed(const Expr& side, const Expr& key, JoinPlan::Link& link) const {
    const TreeKeys& keys = TreeKeys::of(*plan_.sources[link.to].table);
    auto column = keys.find(link.side, supplied_);
    if (column && keys.column(*column).data_type.tag == ValueTag::Text) {
      const Collation collation = resolve_comparison_collation(side, key, {});
      column = keys.with_collation(*column, collation);
      link.side = CollateExpr{boxed(std::move(link.side)), collation};
    }
    if (!column || keys.is_of_table(*column)) return false;
    link.column = *column;
    return true;
  }

  bool reads(const Expr& expr, uint32_t source) const {
    return any_expr(expr, [&](const Expr& node) {
      const auto* read = node.as<InputRefExpr>();
      return read != nullptr && read->index < source_of_.size() && source_of_[read->index] == source;
    });
  }

  // Whether rows of a source without a partner in a join make neither a result nor an error.
  bool narrows(uint32_t source, uint32_t join) const {
    const JoinType type = type_of(join);
    if (source == join) return passes_left_rows(type);
    return passes_right_rows(type) && reaches(source, join - 1) && are_safe(source, join);
  }

  // What a column equals in all rows of its source, by the conditions on that. Null: these do not say.
  const BinaryExpr* find_constant(uint32_t column) const {
    if (!equals_only_itself(known_[column], scope_.collation_of(column))) return nullptr;
    const auto is_column = [&](const Expr& side) {
      const auto* read = side.as<InputRefExpr>();
      return read != nullptr && read->index == column;
    };
    const auto is_constant = [&](const Expr& side) {
      return stands_still(side, supplied_) && !any_expr(side, is_name) && is_bytewise(side);
    };
    for (const Expr& filter : filters_[source_of_[column]])
      if (const auto* test = filter.as<BinaryExpr>(); test != nullptr && test->op == BinOp::Eq)
        if ((is_column(*test->left) && is_constant(*test->right)) ||
            (is_column(*test->right) && is_constant(*test->left)))
          return test;
    return nullptr;
  }

  // Along a link to a table whose key it is:
  //
  //   before  FROM (post p WHERE p.member = 7) JOIN member m ON m.id = p.member
  //   after   FROM (post p WHERE p.member = 7) JOIN (member m WHERE m.id = 7) ON m.id = p.member
  void pass_constants_on() {
    std::vector<const JoinPlan::Link*> waiting;
    for (const JoinPlan::Link& link : plan_.links) waiting.push_back(&link);
    while (!waiting.empty()) {
      const JoinPlan::Link& link = *waiting.back();
      waiting.pop_back();
      if (!try_pass_on(link)) continue;
      for (const JoinPlan::Link& next : plan_.links)
        if (next.from == link.to) waiting.push_back(&next);
    }
  }

  bool try_pass_on(const JoinPlan::Link& link) {
    const JoinPlan::Source& to = plan_.sources[link.to];
    const auto* key = link.key.as<InputRefExpr>();
    const uint32_t column = to.first_column + link.column;
    if (key == nullptr || !to.has_id(column)) return false;
    const uint32_t known = plan_.sources[link.from].first_column + key->index;
    const BinaryExpr* const test = find_constant(known);
    if (test == nullptr || known_[known].type() != known_[column].type() || find_constant(column) != nullptr)
      return false;
    Expr same = *test;
    replace_columns(same, [&](const InputRefExpr& ref) { return InputRefExpr{column, ref.collation}; });
    filters_[link.to].push_back(std::move(same));
    return true;
  }

  // Whether the conditions of the two sources say the same as a link between them.
  bool tells_nothing(const JoinPlan::Link& link) const {
    const auto* key = link.key.as<InputRefExpr>();
    return key != nullptr && find_constant(plan_.sources[link.from].first_column + key->index) != nullptr &&
           find_constant(plan_.sources[link.to].first_column + link.column) != nullptr;
  }

  // Whether all rows of the block have the same value there.
  bool is_same_in_all_rows(uint32_t column) const {
    const JoinPlan::Source& source = plan_.sources[source_of_[column]];
    const auto is_known = [&](ColumnPosition part) {
      return find_constant(source.first_column + part) != nullptr;
    };
    return reaches(source_of_[column], count() - 1) &&
           (find_constant(column) != nullptr ||
            (source.table != nullptr && std::ranges::all_of(source.table->primary_key, is_known)));
  }

  bool has_only_inner_joins() const {
    return std::ranges::all_of(plan_.sources, is_inner, &JoinPlan::Source::type);
  }

  // Two sides of any join may change places.
  void choose_order() {
    if (!are_safe(1, count()) || (count() > 2 && !has_only_inner_joins())) return;
    if (!plan_.where_may_fail && !sees_row_order(select_, scope_, known_, supplied_)) {
      plan_.order = JoinPlan::Order::Any;
    } else if (may_multiply(plan_)) {
      plan_.order = JoinPlan::Order::Restored;
    }
  }

  std::optional<JoinPlan::FirstRows> find_first_rows() const {
    const auto is_known = [&](const std::optional<Expr>& rows) {
      return !rows || stands_still(*rows, supplied_);
    };
    if (!is_known(select_.limit) || !is_known(select_.offset)) return std::nullopt;
    return keeps_rows_apart(select_) ? find_first_of_rows() : find_first_of_groups();
  }

  std::optional<JoinPlan::FirstRows> find_first_of_rows() const {
    if (!select_.limit || (!select_.order_by.empty() && (may_fail_before_block() || plan_.result_may_fail)))
      return std::nullopt;
    std::vector<OrderByItem> order_by;
    std::vector<uint32_t> columns;
    for (const OrderByItem& item : select_.order_by) {
      const uint32_t column = find_sorted_column(item, select_, scope_, supplied_);
      if (column >= scope_.size()) return std::nullopt;
      if (is_same_in_all_rows(column)) continue;
      order_by.push_back(item);
      columns.push_back(column);
    }
    const uint32_t source = columns.empty() ? 0 : source_of_[columns.front()];
    if (!reaches(source, count() - 1)) return std::nullopt;
    if (plan_.sources[source].table != nullptr)
      return find_first_in_table(source, order_by, std::move(columns));

    // Nobody knows how many of its rows are equal, so nothing else may decide between them.
    const auto is_of_source = [&](uint32_t column) { return source_of_[column] == source; };
    auto wanted = find_wanted_order(select_, scope_, supplied_);
    if (source > 0 || !wanted || !std::ranges::all_of(columns, is_of_source)) return std::nullopt;
    std::erase_if(*wanted, [&](const OrderByItem& item) {
      return is_same_in_all_rows(item.expr.as<InputRefExpr>()->index);
    });
    return JoinPlan::FirstRows{.source = source, .order_by = *std::move(wanted)};
  }

  std::optional<JoinPlan::FirstRows> find_first_in_table(uint32_t source,
                                                         std::span<const OrderByItem> order_by,
                                                         std::vector<uint32_t> columns) const {
    const TableSchema& table = *plan_.sources[source].table;
    for (uint32_t& column : columns)
      column =
          source_of_[column] == source ? column - plan_.sources[source].first_column : ColumnScope::kMissing;
    auto order = find_column_order(table, order_by, columns);
    if (!order || !may_have_tree(source, *order)) return std::nullopt;
    // The rows of sources before it come first among equal ones.
    const auto is_sorted_by = [&](ColumnPosition column) {
      return std::ranges::count(order->columns, column) > 0;
    };
    if (source > 0 && !std::ranges::all_of(table.primary_key, is_sorted_by))
      order->use = ColumnOrder::Beginning;
    return JoinPlan::FirstRows{.source = source, .order = *std::move(order)};
  }

  std::optional<JoinPlan::FirstRows> find_first_of_groups() const {
    if (may_fail_before_block()) return std::nullopt;
    std::vector<SourceColumn> columns;
    for (const JoinItem& source : plan_.sources)
      columns.insert(columns.end(), source.columns.begin(), source.columns.end());
    const BlockOverSource block{select_, columns, scope_, known_, supplied_};
    auto leading = find_leading_column(block);
    if (!leading) return std::nullopt;
    const uint32_t number = source_of_[leading->position];
    const JoinPlan::Source& source = plan_.sources[number];
    if (!reaches(number, count() - 1)) return std::nullopt;
    leading->position -= source.first_column;
    if (source.table == nullptr)
      return JoinPlan::FirstRows{.source = number, .order_by = {leading->as_order()}, .leading = leading};
    auto order = find_leading_order(*source.table, *leading, plan_.order != JoinPlan::Order::Any);
    if (!order || !may_have_tree(number, *order)) return std::nullopt;
    return JoinPlan::FirstRows{.source = number, .order = *std::move(order), .leading = leading};
  }

  // Whether WHERE or a join may fail, for a row that the first ones do not lead to. A subquery runs only for
  // rows that are wanted, and so does a LATERAL query.
  bool may_fail_before_block() const {
    return plan_.rest_may_fail || !std::ranges::all_of(plan_.sources, &JoinPlan::Source::has_safe_conditions);
  }

  bool result_may_fail() const {
    const auto names_output = [](const OrderByItem& item) { return item.output_name || item.output_ordinal; };
    return std::ranges::any_of(select_.order_by, names_output) &&
           any_child(select_.columns, [&](const Expr& item) {
             Expr condition = IsNullExpr{boxed(item)};
             find_columns(condition, scope_, supplied_);
             return !is_safe_condition(condition, known_);
           });
  }

  // Whether the table or an index lies in this order, at least among rows that are equal in other columns.
  bool may_have_tree(uint32_t source, const ColumnOrder& order) const {
    if (order.columns.empty()) return true;
    const TableSchema& table = *plan_.sources[source].table;
    const auto is_first = [&](const IndexKey& key) {
      const auto* column = std::get_if<KeyColumn>(&key);
      return column != nullptr && column->position == order.columns.front();
    };
    const bool has_conditions = !filters_[source].empty() || plan_.sources[source].where;
    return table.primary_key.front() == order.columns.front() ||
           std::ranges::any_of(table.indexes, [&](const IndexDef& index) {
             return is_first(index.keys.front()) ||
                    (has_conditions && std::ranges::any_of(index.keys, is_first));
           });
  }

  void choose_columns() {
    plan_.decisive = find_decisive_columns();
    plan_.output = find_block_columns();
    std::vector<uint32_t> read = plan_.output;
    for (uint32_t join = 1; join < count(); ++join) {
      JoinPlan::Source& source = plan_.sources[join];
      if (is_lateral(join))
        add_read_columns(from_item(select_, join).subquery->query,
                         scope_of_items(std::span(plan_.sources).first(join)), source.outer_columns);
      read.insert(read.end(), source.outer_columns.begin(), source.outer_columns.end());
      for (const JoinCondition& condition : source.on)
        read.insert(read.end(), condition.columns.begin(), condition.columns.end());
    }
    make_ordered_set(read);
    for (const uint32_t position : read) {
      JoinPlan::Source& source = plan_.sources[source_of_[position]];
      source.read_columns.push_back(position - source.first_column);
      if (std::ranges::binary_search(plan_.output, position))
        plan_.columns.push_back(source.columns[position - source.first_column]);
    }
    scope_.keep_columns(plan_.output);
    plan_.scope = std::move(scope_);
  }

  std::vector<uint32_t> find_decisive_columns() const {
    std::vector<uint32_t> columns;
    add_read_columns(plan_.where, scope_, columns);
    add_read_columns(select_.order_by, scope_, columns);
    for (const OrderByItem& item : select_.order_by)
      if (const uint32_t column = find_sorted_column(item, select_, scope_, supplied_);
          column < scope_.size())
        columns.push_back(column);
    make_ordered_set(columns);
    return columns;
  }

  // What the block reads when all is joined.
  std::vector<uint32_t> find_block_columns() const {
    std::vector<uint32_t> columns = plan_.decisive;
    if (has_wildcard(select_)) {
      columns.resize(plan_.width);
      std::iota(columns.begin(), columns.end(), 0);
      return columns;
    }
    add_read_columns(select_.columns, scope_, columns);
    add_read_columns(select_.group_by, scope_, columns);
    add_read_columns(select_.having, scope_, columns);
    make_ordered_set(columns);
    return columns;
  }

  void finish_source(uint32_t number) {
    JoinPlan::Source& source = plan_.sources[number];
    source.ends_join_if_empty = has_only_inner_joins() && are_safe(1, number);
    for (JoinCondition& condition : source.on)
      if (!expr_has_subquery(condition.expr)) bind_names(condition.expr, source.scope, supplied_);

    std::vector<Expr> conditions;
    for (Expr& filter : filters_[number]) {
      Expr& condition = conditions.emplace_back(counted_from(source.first_column, std::move(filter)));
      if (source.table == nullptr)
        bind_names(condition, {}, supplied_);
      else
        condition = with_column_names(std::move(condition), *source.table);
    }
    if (source.where) conditions.push_back(*std::move(source.where));
    if (!conditions.empty()) source.where = conjoin(std::move(conditions));
  }

  const SelectStmt& select_;
  const StatementContext& context_;
  const SuppliedRows supplied_;
  ColumnScope scope_;                       // of all sources
  std::vector<uint32_t> source_of_;         // by position
  std::vector<KnownColumn> known_;          // by position; of what is no table's column nothing is known
  std::vector<std::vector<Expr>> filters_;  // the conditions that have moved to each source
  bool has_unknown_name_ = false;           // in an ON
  JoinPlan plan_;
};

}  // namespace

std::vector<KnownColumn> JoinItem::known_columns(uint32_t number) const {
  if (table != nullptr) return vorlane::known_columns(*table, number);
  std::vector<KnownColumn> known;
  for (const ValueTag type : types) known.push_back({.made_type = type});
  known.resize(columns.size());  // `*` beside groups, which is refused when a row comes, counts as one
  return known;
}

WantedRows JoinPlan::wanted_of(uint32_t source, const std::optional<Expr>& condition) const {
  const std::vector<uint32_t>& read = sources[source].read_columns;
  return {.where = condition ? &*condition : nullptr,
          .columns = std::vector<ColumnPosition>(read.begin(), read.end()),
          .order = order == Order::Any ? RowOrder::Any : RowOrder::OfKey};
}

std::optional<uint32_t> JoinPlan::find_only_source(std::span<const uint32_t> positions) const {
  std::optional<uint32_t> only;
  for (const uint32_t position : positions) {
    const auto behind = std::ranges::upper_bound(sources, position, {}, &Source::first_column);
    const auto source = static_cast<uint32_t>(behind - sources.begin()) - 1;
    if (source != only.value_or(source)) return std::nullopt;
    only = source;
  }
  return only;
}

JoinPlan plan_join(const SelectStmt& select, std::vector<JoinItem> items, const StatementContext& context) {
  JoinPlan plan = JoinPlanner(select, std::move(items), context).plan();
  for (uint32_t number = 0; number < plan.sources.size(); ++number)
    if (JoinPlan::Source& source = plan.sources[number]; source.table != nullptr)
      source.read = std::make_unique<TableRead>(*source.table, plan.wanted_of(number, source.where),
                                                SuppliedRows::of(context));
  if (plan.first_rows && plan.sources[plan.first_rows->source].table != nullptr) {
    const JoinPlan::Source& source = plan.sources[plan.first_rows->source];
    WantedRows wanted = plan.wanted_of(plan.first_rows->source, source.where);
    wanted.first_by = plan.first_rows->order;
    plan.first_rows->read =
        std::make_unique<TableRead>(*source.table, std::move(wanted), SuppliedRows::of(context));
  }
  return plan;
}

}  // namespace vorlane
