#include "sql/executor/select/joined_subquery.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "base/ascii.h"
#include "sql/eval/bind_names.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/executor/select/source_name.h"
#include "sql/executor/subquery/outer_references.h"
#include "sql/executor/subquery/run_subquery.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/equalities.h"
#include "sql/planner/join_order.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/row_order.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/table_select.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// Names that nobody can write: of the new source, of its last column, and of what gives the members for IN.
const std::string kSource("\0source", 7), kValue("\0value", 6), kMembers("\0members", 8);

std::string key_name(size_t number) { return std::string("\0key", 4) + std::to_string(number); }

Expr named(std::string_view source, std::string_view column) {
  return QualifiedColumnExpr{ascii_lower(source), ascii_lower(column)};
}

FromItem derived(const std::string& name, SelectStmt block, bool is_lateral = false) {
  SelectQuery query{.body = {make_box<SelectStmt>(std::move(block))}};
  return {.name = name, .subquery = make_box<DerivedTable>(std::move(query), is_lateral)};
}

// An operand that must equal what a subquery gives, or one of its rows.
struct Test {
  const Expr& operand;
  const Expr& subquery;  // the node; that of an IN has the operand, too
  bool counts_null = false;

  bool has_members() const { return !subquery.as<ScalarSubqueryExpr>(); }
};

std::optional<Test> find_test(const Expr& condition) {
  if (const auto member = as_member_test(condition); member && !member->negated)
    return Test{member->operand, condition};
  const auto sides = find_equal_sides(condition);
  if (!sides) return std::nullopt;
  const auto& [left, right, counts_null] = *sides;
  if (right.as<ScalarSubqueryExpr>()) return Test{left, right, counts_null};
  if (left.as<ScalarSubqueryExpr>()) return Test{right, left, counts_null};
  return std::nullopt;
}

bool never_fails(const JoinPlan::Source& source) {
  return source.kind != JoinItem::Lateral && std::ranges::all_of(source.on, &JoinCondition::is_safe);
}

class SubqueryJoiner {
 public:
  SubqueryJoiner(const QueryContext& queries, const SelectStmt& block, const JoinPlan& plan)
      : queries_(queries),
        supplied_(SuppliedRows::of(queries.context)),
        block_(block),
        plan_(plan),
        scope_(scope_of_items(plan.sources)) {}

  std::optional<SelectStmt> join() {
    std::vector<Expr> conditions;
    const Expr* with_subquery = nullptr;
    for (const Expr* part : split_conjuncts(*block_.where_clause)) {
      if (!expr_has_subquery(*part))
        conditions.push_back(*part);
      else if (std::exchange(with_subquery, part) != nullptr)
        return std::nullopt;
    }
    const auto test = find_test(*with_subquery);
    if (!test || expr_has_subquery(test->operand)) return std::nullopt;
    const auto found = find_source(columns_of(test->operand)), asking = find_source(columns_around(*test));
    if (!found || !asking || !may_join(*found, *asking) || (test->has_members() && !has_same_values(*test)))
      return std::nullopt;
    auto source = make_source(*test, *asking, conditions);
    if (!source) return std::nullopt;
    const Expr value = named(kSource, kValue);
    conditions.push_back(test->counts_null
                             ? IsDistinctFromExpr{boxed(test->operand), boxed(value), /*negated=*/true}
                             : binary(test->operand, BinOp::Eq, value));

    SelectStmt joined = block_;
    joined.where_clause = conjoin(std::move(conditions));
    // Between the two it leaves their order as it is. With several members for a row it would not.
    const size_t place = test->has_members() ? joined.joins.size() : std::max(*found, *asking) - 1;
    joined.joins.insert(joined.joins.begin() + static_cast<ptrdiff_t>(place),
                        {JoinType::Cross, derived(kSource, *std::move(source))});
    if (has_wildcard(block_)) replace_stars(joined.columns, columns_of_star());
    return joined;
  }

 private:
  std::vector<uint32_t> columns_of(const Expr& operand) const {
    std::vector<uint32_t> columns;
    any_expr(operand, [&](const Expr& expr) {
      if (const uint32_t position = named_position(expr, scope_, supplied_); position < scope_.size())
        columns.push_back(position);
      return false;
    });
    return columns;
  }

  // Those that the subquery reads of the rows around it.
  std::vector<uint32_t> columns_around(const Test& test) const {
    Expr subquery = test.subquery;
    const auto references = bind_outer_references(queries_, OuterRow(scope_, block_), subquery_of(subquery));
    return {references.positions().begin(), references.positions().end()};
  }

  std::optional<uint32_t> find_source(const std::vector<uint32_t>& columns) const {
    std::optional<uint32_t> only;
    for (const uint32_t column : columns) {
      const auto behind =
          std::ranges::upper_bound(plan_.sources, column, {}, &JoinPlan::Source::first_column);
      const auto source = static_cast<uint32_t>(behind - plan_.sources.begin()) - 1;
      if (source != only.value_or(source)) return std::nullopt;
      only = source;
    }
    return only;
  }

  // Whether all their pairs would be tried, and neither has NULLs in the place of a row.
  bool may_join(uint32_t found, uint32_t asking) const {
    return found != asking && is_inner(plan_.sources[found].type) && is_inner(plan_.sources[asking].type) &&
           std::ranges::all_of(plan_.sources, passes_left_rows, &JoinPlan::Source::type) &&
           !are_linked(found, asking);
  }

  // Whether keys lead from one to the other, perhaps over more sources.
  bool are_linked(uint32_t one, uint32_t other) const {
    std::vector<uint32_t> reached{one};
    for (size_t next = 0; next < reached.size(); ++next)
      for (uint32_t source = 0; source < plan_.sources.size(); ++source)
        if (std::ranges::count(reached, source) == 0 && (leads_to_one_row(plan_, reached[next], source) ||
                                                         leads_to_one_row(plan_, source, reached[next])))
          reached.push_back(source);
    return std::ranges::count(reached, other) > 0;
  }

  // Whether an operand equals one of different members at most.
  bool has_same_values(const Test& test) const {
    const SelectStmt& members = as_member_test(test.subquery)->subquery;
    if (members.columns.size() != 1 || is_wildcard(members.columns.front()) || !members.joins.empty() ||
        !members.from.is_named())
      return false;
    const Expr& member = members.columns.front().expr;
    const TablePtr table = find_source_table(queries_, members.from.name);
    if (table == nullptr || is_of_other_source(member, members.from)) return false;
    const uint32_t position = named_position(test.operand, scope_, supplied_);
    const uint32_t column = named_position(member, table_scope(*table), supplied_);
    if (position >= scope_.size() || column >= table->columns.size()) return false;
    const KnownColumn known{table.get(), static_cast<ColumnPosition>(column)};
    const JoinPlan::Source& source = plan_.sources[*find_source({position})];
    return equals_only_itself(known, table->columns[column].comparison_collation()) &&
           source.columns[position - source.first_column].data_type.tag == known.type() &&
           scope_.collation_of(position) == table->columns[column].comparison_collation();
  }

  // The key of each row that asks, and what the subquery gives for it. What ties the two together joins the
  // conditions. Nothing: the rows have no key that equals only itself.
  std::optional<SelectStmt> make_source(const Test& test, uint32_t asking,
                                        std::vector<Expr>& conditions) const {
    const FromItem& item = from_item(block_, asking);
    const auto stored = plan_.sources[asking].table ? find_stored_source(queries_, item) : std::nullopt;
    if (!stored || (stored->filter != nullptr && any_expr(*stored->filter, is_volatile))) return std::nullopt;
    SelectStmt rows{.from = item};
    for (const Expr& condition : conditions)
      if (find_source(columns_of(condition)) == asking) add_conditions({condition}, rows.where_clause);
    for (const ColumnPosition column : stored->table->primary_key) {
      const TableColumn& part = stored->table->columns[column];
      const auto given = std::ranges::find(stored->given, column, &GivenColumn::column);
      if ((given == stored->given.end() && !stored->given.empty()) ||
          !equals_only_itself({stored->table.get(), column}, part.comparison_collation()))
        return std::nullopt;
      const Expr key = named(item.qualifier(), stored->given.empty() ? part.name : given->name);
      rows.columns.push_back({SelectColumn::Expression, key, key_name(rows.columns.size())});
      conditions.push_back(binary(key, BinOp::Eq, named(kSource, *rows.columns.back().alias)));
    }
    if (!test.has_members()) {
      // In the order in which a join reads the table itself.
      for (const SelectColumn& part : rows.columns) rows.order_by.push_back({.expr = part.expr});
      rows.columns.push_back({SelectColumn::Expression, test.subquery, kValue});
      return rows;
    }
    SelectStmt members = as_member_test(test.subquery)->subquery;
    members.columns.front().alias = kValue;
    rows.columns.push_back({SelectColumn::Expression, named(kMembers, kValue), kValue});
    rows.joins.push_back({JoinType::Cross, derived(kMembers, std::move(members), /*is_lateral=*/true)});
    rows.distinct = true;
    return rows;
  }

  std::vector<SelectColumn> columns_of_star() const {
    std::vector<SelectColumn> columns;
    for (uint32_t source = 0; source < plan_.sources.size(); ++source) {
      const std::string& qualifier = from_item(block_, source).qualifier();
      for (const SourceColumn& column : plan_.sources[source].columns)
        columns.push_back({SelectColumn::Expression,
                           named(qualifier, std::string_view(column.name).substr(qualifier.size() + 1)),
                           column.name});
    }
    return columns;
  }

  const QueryContext& queries_;
  const SuppliedRows supplied_;
  const SelectStmt& block_;
  const JoinPlan& plan_;
  const ColumnScope scope_;
};

}  // namespace

std::optional<SelectStmt> join_subquery(const QueryContext& queries, const SelectStmt& block,
                                        const JoinPlan& plan) {
  if (!block.where_clause || !expr_has_subquery(*block.where_clause) || plan.rest_may_fail ||
      any_expr(*block.where_clause, is_volatile) || !std::ranges::all_of(plan.sources, never_fails) ||
      (has_wildcard(block) && !keeps_rows_apart(block)))
    return std::nullopt;
  return SubqueryJoiner(queries, block, plan).join();
}

}  // namespace vorlane
