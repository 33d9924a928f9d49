#include "sql/executor/subquery/joined_rows.h"

#include <algorithm>
#include <string>
#include <utility>

#include "sql/executor/select/source_name.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/executor/subquery/tied_sources.h"
#include "sql/planner/equalities.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/safe_condition.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

void take_compared_parts(std::optional<Expr>& condition, std::vector<Expr>& compared) {
  if (!any_expr(condition, is_outer_value)) return;
  std::vector<Expr> steady;
  for (const Expr* part : split_conjuncts(*condition))
    (any_expr(*part, is_outer_value) ? compared : steady).push_back(*part);
  condition = steady.empty() ? std::nullopt : std::optional(conjoin(std::move(steady)));
}

// Whether one side is known before a run, and the other hangs on the rows alone.
bool is_key(const Expr& condition) {
  const BinaryExpr* equality = as_equality(condition);
  return equality != nullptr &&
         any_expr(*equality->left, is_outer_value) != any_expr(*equality->right, is_outer_value) &&
         any_expr(*equality->left, is_name) != any_expr(*equality->right, is_name);
}

}  // namespace

std::vector<Expr> take_compared(SelectStmt& block) {
  std::vector<Expr> compared;
  take_compared_parts(block.where_clause, compared);
  // What a join asks of pairs can be asked of the joined rows, if no later one adds rows without a partner.
  if (!std::ranges::all_of(block.joins, passes_left_rows, &JoinClause::join_type)) return compared;
  for (JoinClause& join : block.joins) {
    if (!is_inner(join.join_type) || !any_expr(join.on_clause, is_outer_value)) continue;
    take_compared_parts(join.on_clause, compared);
    if (!join.on_clause) join.join_type = JoinType::Cross;
  }
  return compared;
}

void name_columns(Expr& expr, SelectStmt& source) {
  if (!is_name(expr)) return for_each_child(expr, [&](Expr& child) { name_columns(child, source); });
  const auto known = std::ranges::find(source.columns, expr, &SelectColumn::expr);
  const std::string name = "c" + std::to_string(known - source.columns.begin());
  if (known == source.columns.end())
    source.columns.push_back({SelectColumn::Expression, std::exchange(expr, Expr()), name});
  expr = ColumnExpr{name};
}

std::optional<SelectStmt> join_searches(const SelectStmt& block, SuppliedRows supplied) {
  if (!block.where_clause) return std::nullopt;
  SelectStmt joined = block;
  std::vector<Expr> conditions;
  for (const Expr* part : split_conjuncts(*block.where_clause)) {
    const auto* exists = part->as<ExistsExpr>();
    if (exists == nullptr || exists->negated || !only_filters(*exists->subquery) ||
        exists->subquery->from.name.empty()) {
      conditions.push_back(*part);
      continue;
    }
    const SelectStmt& search = *exists->subquery;
    joined.joins.push_back({JoinType::Cross, search.from});
    joined.joins.insert(joined.joins.end(), search.joins.begin(), search.joins.end());
    if (search.where_clause) conditions.push_back(as_truth_value(*search.where_clause));
  }
  const auto may_join = [](const JoinClause& join) {
    return passes_left_rows(join.join_type) && !join.source.is_lateral() &&
           !any_expr(join.on_clause, is_subquery);
  };
  if (joined.joins.size() == block.joins.size() || any_expr(conditions, is_subquery) ||
      !std::ranges::all_of(joined.joins, may_join) || !has_clear_names(joined, supplied))
    return std::nullopt;
  joined.where_clause = conditions.empty() ? std::nullopt : std::optional(conjoin(std::move(conditions)));
  return joined;
}

std::optional<SelectStmt> over_joined_rows(const SelectStmt& block, bool exists) {
  const bool has_any_columns = exists && only_filters(block);
  if (block.joins.empty() || (has_wildcard(block) && !has_any_columns) || !keeps_first_row(block) ||
      any_expr(block, is_subquery) || any_expr(block, varies_by_call))
    return std::nullopt;
  SelectStmt source{.from = block.from, .joins = block.joins, .where_clause = block.where_clause};
  std::vector<Expr> compared = take_compared(source);
  const auto ties = TiedSources::find(source);
  if (!ties || !ties->are_one_group() || std::ranges::none_of(compared, is_key) ||
      any_expr(source, is_outer_value))
    return std::nullopt;
  SelectStmt over{.columns = block.columns, .distinct = block.distinct, .limit = block.limit};
  if (has_any_columns) over.columns = {{SelectColumn::Expression, LiteralExpr{Value::integer(1)}}};
  for (SelectColumn& column : over.columns) name_columns(column.expr, source);
  for (Expr& condition : compared) name_columns(condition, source);
  over.where_clause = conjoin(std::move(compared));
  over.from = {
      .name = "joined",
      .subquery = make_box<DerivedTable>(SelectQuery{.body = {make_box<SelectStmt>(std::move(source))}})};
  return over;
}

}  // namespace vorlane
