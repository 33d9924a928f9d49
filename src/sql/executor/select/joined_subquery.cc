#include "sql/executor/select/joined_subquery.h"

#include <algorithm>
#include <ranges>
#include <string>
#include <utility>
#include <vector>

#include "base/ascii.h"
#include "sql/eval/bind_names.h"
#include "sql/executor/scan/choose_read.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/executor/select/planned_join.h"
#include "sql/executor/select/source_name.h"
#include "sql/executor/subquery/outer_references.h"
#include "sql/executor/subquery/outer_row.h"
#include "sql/executor/subquery/run_subquery.h"
#include "sql/planner/equalities.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/row_order.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_select.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// Names that nobody can write: of the new source, and of its last column.
const std::string kSource("\0source", 7), kValue("\0value", 6);

std::string key_name(size_t number) { return std::string("\0key", 4) + std::to_string(number); }

Expr named(std::string_view source, std::string_view column) {
  return QualifiedColumnExpr{ascii_lower(source), ascii_lower(column)};
}

std::optional<SubqueryTest> find_test(const Expr& condition) {
  const Expr one = LiteralExpr{Value::integer(1)};
  // The column says how texts compare, else the rows of the subquery would.
  if (const auto member = as_member_test(condition);
      member && !member->negated && is_name(member->operand) && member->subquery.limit == one)
    return SubqueryTest{member->operand, ScalarSubqueryExpr{make_box<SelectStmt>(member->subquery)}};
  const auto sides = find_equal_sides(condition);
  if (!sides) return std::nullopt;
  const auto& [left, right, counts_null] = *sides;
  const bool is_right = right.as<ScalarSubqueryExpr>();
  if (is_right == (left.as<ScalarSubqueryExpr>() != nullptr)) return std::nullopt;
  return is_right ? SubqueryTest{left, right, counts_null} : SubqueryTest{right, left, counts_null};
}

// The item of FROM that stands in front of a name. Null: there is none.
const FromItem* find_item(const SelectStmt& block, const Expr& name) {
  for (size_t source = 0; source <= block.joins.size(); ++source)
    if (const FromItem& item = from_item(block, source);
        name.as<QualifiedColumnExpr>() && !is_of_other_source(name, item))
      return &item;
  return nullptr;
}

// Whether the expression is the whole key of a table, and tells one row from all others.
bool is_id(const Expr& expr, const JoinItem& table, const ColumnScope& scope) {
  const uint32_t position = named_position(expr, scope, {});
  const std::vector<ColumnPosition>& key = table.table->primary_key;
  return key.size() == 1 && key.front() == position &&
         equals_only_itself({table.table.get(), key.front()}, scope.collation_of(position));
}

// What a subquery gives of one of its rows. Null: something else.
const Expr* find_given_value(const SelectStmt& subquery) {
  if (subquery.columns.size() != 1 || is_wildcard(subquery.columns.front())) return nullptr;
  const Expr& value = subquery.columns.front().expr;
  const auto* function = value.as<FunctionExpr>();
  if (function == nullptr) return &value;
  const FunctionCall& call = *function->call;
  return call.args.size() == 1 && (call.name.view() == "MIN" || call.name.view() == "MAX")
             ? &call.args.front()
             : nullptr;
}

// Whether both are equalities and say the same.
bool is_same_equality(const Expr& a, const Expr& b, const ColumnScope& scope) {
  const BinaryExpr *one = as_equality(a), *other = as_equality(b);
  return one != nullptr && other != nullptr && are_same(*one, *other, scope);
}

// Whether WHERE or an ON has this equality.
bool has_equality(const SelectStmt& block, const Expr& equality) {
  const auto has = [&](const std::optional<Expr>& condition) {
    return condition && std::ranges::any_of(split_conjuncts(*condition), [&](const Expr* part) {
             return is_same_equality(*part, equality, {});
           });
  };
  return has(block.where_clause) || std::ranges::any_of(block.joins, has, &JoinClause::on_clause);
}

// Whether each subquery reads one table alone. In a join or a view there may be such a block again, and so
// on: where the innermost fails, each would run twice.
template <class Node>
bool has_plain_subqueries(const QueryContext& queries, const Node& node) {
  return !any_child(node, [&]<class Child>(const Child& child) {
    if constexpr (std::is_same_v<Child, SelectStmt>)
      if (!child.joins.empty() || !reads_only_tables(queries, child)) return true;
    return !has_plain_subqueries(queries, child);
  });
}

class SubqueryJoiner {
 public:
  // `scope` has the columns of the plan.
  SubqueryJoiner(const QueryContext& queries, const SelectStmt& block, const JoinPlan& plan,
                 const ColumnScope& scope)
      : queries_(queries), block_(block), plan_(plan), scope_(scope) {}

  // The conditions are the others of WHERE.
  std::optional<JoinedSubquery> join(const SubqueryTest& test, std::vector<Expr> conditions) const {
    const auto found = plan_.find_only_source(columns_of(test.operand)),
               asking = plan_.find_only_source(columns_around(test));
    if (!found || !asking || !may_join(*found, *asking)) return std::nullopt;
    auto source = make_source(test, *asking, conditions);
    if (!source) return std::nullopt;
    const Expr value = named(kSource, kValue);
    conditions.push_back(test.counts_null
                             ? IsDistinctFromExpr{boxed(test.operand), boxed(value), /*negated=*/true}
                             : binary(test.operand, BinOp::Eq, value));

    SelectStmt joined = block_;
    joined.where_clause = conjoin(std::move(conditions));
    // Between the two it leaves their order as it is.
    joined.joins.insert(joined.joins.begin() + std::max(*found, *asking) - 1,
                        {JoinType::Cross, *std::move(source)});
    if (has_wildcard(block_)) replace_stars(joined.columns, columns_of_star());
    const TableRead& rows = *plan_.sources[*asking].read;
    return JoinedSubquery{std::move(joined), estimate_read(queries_.txn, rows, queries_.context, UINT64_MAX)};
  }

 private:
  std::vector<uint32_t> columns_of(const Expr& operand) const {
    std::vector<uint32_t> columns;
    any_expr(operand, [&](const Expr& expr) {
      const uint32_t position = named_position(expr, scope_, {});
      if (position < scope_.size()) columns.push_back(position);
      return false;
    });
    return columns;
  }

  // Those that the subquery reads of the rows around it.
  std::vector<uint32_t> columns_around(const SubqueryTest& test) const {
    Expr subquery = test.subquery;
    const auto references = bind_outer_references(queries_, OuterRow(scope_, block_), subquery_of(subquery));
    return {references.positions().begin(), references.positions().end()};
  }

  // None has NULLs in the place of a row that the subquery reads or finds.
  bool may_join(uint32_t found, uint32_t asking) const {
    const std::vector<JoinPlan::Source>& sources = plan_.sources;
    return found != asking && is_inner(sources[found].type) && is_inner(sources[asking].type) &&
           std::ranges::all_of(sources, passes_left_rows, &JoinPlan::Source::type);
  }

  // The key of each row that asks, and what the subquery gives for it. What ties the two together joins the
  // conditions. Nothing: the rows have no key that equals only itself.
  std::optional<FromItem> make_source(const SubqueryTest& test, uint32_t asking,
                                      std::vector<Expr>& conditions) const {
    const FromItem& item = from_item(block_, asking);
    SelectStmt rows{.from = item, .where_clause = plan_.sources[asking].where};
    const TableSchema& table = *plan_.sources[asking].table;
    for (const ColumnPosition column : table.primary_key) {
      const TableColumn& part = table.columns[column];
      if (!equals_only_itself({&table, column}, part.comparison_collation())) return std::nullopt;
      const Expr key = named(item.qualifier(), part.name);
      const std::string name = key_name(rows.columns.size());
      rows.columns.push_back({SelectColumn::Expression, key, name});
      rows.order_by.push_back({.expr = key});  // as a join reads the table itself
      conditions.push_back(binary(key, BinOp::Eq, named(kSource, name)));
    }
    rows.columns.push_back({SelectColumn::Expression, test.subquery, kValue});
    SelectQuery query{.body = {make_box<SelectStmt>(std::move(rows))}};
    return FromItem{.name = kSource, .subquery = make_box<DerivedTable>(std::move(query))};
  }

  std::vector<SelectColumn> columns_of_star() const {
    std::vector<SelectColumn> columns;
    for (uint32_t source = 0; source < plan_.sources.size(); ++source)
      for (const TableColumn& column : plan_.sources[source].table->columns)
        columns.push_back({SelectColumn::Expression,
                           named(from_item(block_, source).qualifier(), column.name),
                           plan_.sources[source].columns[column.position].name});
    return columns;
  }

  const QueryContext& queries_;
  const SelectStmt& block_;
  const JoinPlan& plan_;
  const ColumnScope& scope_;
};

// What a subquery compares its row with, for the row that the block finds by it.
std::vector<Expr> find_compared_keys(const QueryContext& queries, const SelectStmt& block,
                                     const SubqueryTest& test) {
  const SelectStmt& subquery = *test.subquery.as<ScalarSubqueryExpr>()->subquery;
  const FromItem* const item = find_item(block, test.operand);
  const Expr* const value = find_given_value(subquery);
  if (item == nullptr || value == nullptr || test.counts_null || !subquery.where_clause ||
      !subquery.joins.empty())
    return {};
  const auto found = find_joined_table(queries, block, *item),
             given = find_joined_table(queries, subquery, subquery.from);
  if (!found || !given || found->table != given->table ||
      !is_id(test.operand, *found, scope_of(found->columns)))
    return {};
  const ColumnScope scope = scope_of(given->columns);
  if (!is_id(*value, *given, scope)) return {};
  const auto find_own = [&](const Expr& name) {
    return is_of_other_source(name, subquery.from) ? ColumnScope::kMissing : named_position(name, scope, {});
  };
  if (find_own(*value) >= scope.size()) return {};
  std::vector<Expr> keys;
  for (const Expr* part : split_conjuncts(*subquery.where_clause)) {
    if (as_equality(*part) == nullptr) continue;
    Expr key = *part;
    auto& equality = *key.as<BinaryExpr>();
    const bool is_left = find_own(*equality.left) < scope.size();
    Expr& own = is_left ? *equality.left : *equality.right;
    const Expr& other = is_left ? *equality.right : *equality.left;
    const uint32_t position = find_own(own);
    const FromItem* const asking =
        is_of_other_source(other, subquery.from) ? find_item(block, other) : nullptr;
    if (position >= scope.size() || asking == nullptr || asking == item) continue;
    own = named(item->qualifier(), found->columns[position].name.substr(item->qualifier().size() + 1));
    keys.push_back(std::move(key));
  }
  return keys;
}

}  // namespace

std::vector<SubqueryTest> add_compared_keys(const QueryContext& queries, SelectStmt& block) {
  // In a trigger, a source may be called OLD or NEW.
  if (!block.where_clause || queries.context.trigger_rows != nullptr) return {};
  std::vector<SubqueryTest> tests;
  std::vector<Expr> keys;
  const std::vector<const Expr*> parts = split_conjuncts(*block.where_clause);
  for (size_t part = 0; part < parts.size(); ++part) {
    auto test = find_test(*parts[part]);
    if (!test) continue;
    test->part = part;
    test->told = find_compared_keys(queries, block, *test);
    for (const Expr& key : test->told)
      if (!has_equality(block, key)) keys.push_back(key);
    tests.push_back(*std::move(test));
  }
  add_conditions(std::move(keys), block.where_clause);  // behind the others
  return tests;
}

std::optional<JoinedSubquery> join_subquery(const QueryContext& queries, const SelectStmt& block,
                                            std::span<const SubqueryTest> tests,
                                            std::shared_ptr<const JoinPlan>& plan) {
  const auto has_plain_operand = [](const SubqueryTest& test) { return !expr_has_subquery(test.operand); };
  if (std::ranges::none_of(tests, has_plain_operand) || (has_wildcard(block) && !keeps_rows_apart(block)) ||
      any_expr(*block.where_clause, varies_by_call) || !reads_only_tables(queries, block) ||
      !has_plain_subqueries(queries, block))
    return std::nullopt;

  plan = PlannedJoin(queries, block).plan();
  // What may fail would meet fewer pairs.
  if (plan->rest_may_fail || !std::ranges::all_of(plan->sources, &JoinPlan::Source::has_safe_conditions))
    return std::nullopt;
  const ColumnScope scope = scope_of_items(plan->sources);
  const SubqueryJoiner joiner(queries, block, *plan, scope);
  const std::vector<const Expr*> parts = split_conjuncts(*block.where_clause);
  for (const SubqueryTest& test : tests | std::views::filter(has_plain_operand)) {
    // What the subquery says of its row needs no look at all rows for which that holds.
    const auto is_told = [&](const Expr& part) {
      return std::ranges::any_of(test.told,
                                 [&](const Expr& key) { return is_same_equality(part, key, scope); });
    };
    const auto find_others = [&](std::span<const Expr* const> all) {
      std::vector<Expr> others;
      for (const Expr* part : all)
        if (part != parts[test.part] && !is_told(*part)) others.push_back(*part);
      return others;
    };
    auto joined = joiner.join(test, find_others(parts));
    if (!joined) continue;
    for (JoinClause& join : joined->block.joins)
      if (join.on_clause && is_inner(join.join_type)) {
        const Expr on = *std::exchange(join.on_clause, std::nullopt);
        add_conditions(find_others(split_conjuncts(on)), join.on_clause);
      }
    return joined;
  }
  return std::nullopt;
}

}  // namespace vorlane
