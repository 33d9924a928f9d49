#include "sql/executor/subquery/split_exists.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "sql/executor/select/plain_filter.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/executor/subquery/tied_sources.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/safe_condition.h"
#include "sql/tree/expr_traits.h"

namespace vorlane {
namespace {

std::vector<Expr> all_conditions(const SelectStmt& block) {
  std::vector<Expr> conditions;
  const auto add = [&](const std::optional<Expr>& condition) {
    if (condition)
      for (const Expr* part : split_conjuncts(*condition)) conditions.push_back(*part);
  };
  for (const JoinClause& join : block.joins) add(join.on_clause);
  add(block.where_clause);
  return conditions;
}

// The sources of one group, and what is said of them. What reads none goes with the first one.
SelectStmt block_of(size_t group, const TiedSources& ties, const SelectStmt& around,
                    const std::vector<Expr>& conditions) {
  SelectStmt block{.columns = {{SelectColumn::Expression, LiteralExpr{Value::integer(1)}}}};
  for (size_t source = 0; source <= around.joins.size(); ++source) {
    if (ties.group_of(source) != group) continue;
    const FromItem& item = from_item(around, source);
    if (block.from.name.empty())
      block.from = item;
    else
      block.joins.push_back({JoinType::Cross, item});
  }
  for (const Expr& condition : conditions) {
    const auto read = TiedSources::read_by(condition, around, around.joins.size() + 1);
    if (ties.group_of(read->empty() ? 0 : read->front()) == group)
      add_conditions({condition}, block.where_clause);
  }
  return block;
}

}  // namespace

std::optional<Expr> split_exists(const QueryContext& queries, const Expr& expr) {
  const auto* exists = expr.as<ExistsExpr>();
  if (exists == nullptr || exists->subquery->joins.empty() || !only_filters(*exists->subquery))
    return std::nullopt;
  const SelectStmt& around = *exists->subquery;
  const std::vector<Expr> conditions = all_conditions(around);
  const auto is_plain = [](const JoinClause& join) { return is_inner(join.join_type) && !join.source.args; };
  if (!std::ranges::all_of(around.joins, is_plain) ||
      !std::ranges::all_of(conditions, [](const Expr& part) { return is_safe_condition(part); }))
    return std::nullopt;
  const auto ties = TiedSources::find(around);
  if (!ties) return std::nullopt;
  std::vector<SelectStmt> blocks;
  for (size_t source = 0; source < ties->groups().size(); ++source)
    if (ties->group_of(source) == source) blocks.push_back(block_of(source, *ties, around, conditions));
  if (blocks.size() == 1) return std::nullopt;

  // What is more than a table may fail for a row, which is met only where the others have one.
  const auto is_table = [&](const FromItem& item) {
    const auto source = find_stored_source(queries, item);
    const SelectStmt* const filter = source ? source->filter : nullptr;
    return source && (!filter || !filter->where_clause || is_safe_condition(*filter->where_clause));
  };
  const auto others = std::ranges::stable_partition(blocks, [&](const SelectStmt& part) {
    return is_table(part.from) && std::ranges::all_of(part.joins, is_table, &JoinClause::source);
  });
  if (others.size() > 1) return std::nullopt;
  Expr answer = ExistsExpr{make_box<SelectStmt>(std::move(blocks.back())), exists->negated};
  for (size_t part = blocks.size() - 1; part-- > 0;) {
    CaseExpr both{.else_result = boxed(LiteralExpr{Value::boolean(exists->negated)})};
    both.branches.push_back({ExistsExpr{make_box<SelectStmt>(std::move(blocks[part]))}, std::move(answer)});
    answer = std::move(both);
  }
  return answer;
}

}  // namespace vorlane
