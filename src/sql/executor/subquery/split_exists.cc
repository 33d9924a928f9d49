#include "sql/executor/subquery/split_exists.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "sql/executor/select/plain_filter.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/executor/subquery/tied_sources.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

bool joins_all_rows(const SelectStmt& block) {
  return !block.joins.empty() && std::ranges::all_of(block.joins, is_inner, &JoinClause::join_type);
}

// Whether it is a table, or a view that leaves out rows of one by what never fails.
bool never_fails(const QueryContext& queries, const SelectStmt& block, const FromItem& item) {
  const auto table = find_joined_table(queries, block, item);
  return table && (!table->where || is_safe_over(*table->table, *table->where, {}));
}

// A block for each group of sources. Nothing where a condition reads two groups, or may fail.
std::optional<std::vector<SelectStmt>> split(const SelectStmt& block, const TiedSources& ties) {
  const size_t sources = block.joins.size() + 1;
  std::vector<SelectStmt> blocks(sources);
  const auto add_parts = [&](const std::optional<Expr>& condition, size_t visible) {
    if (!condition) return true;
    return std::ranges::all_of(split_conjuncts(*condition), [&](const Expr* part) {
      const auto read = TiedSources::read_by(*part, block, visible);
      if (!read || read->empty() || !is_safe_condition(*part)) return false;
      const size_t group = ties.group_of(read->front());
      add_conditions({*part}, blocks[group].where_clause);
      return std::ranges::all_of(*read, [&](size_t source) { return ties.group_of(source) == group; });
    });
  };
  for (size_t number = 0; number < sources; ++number) {
    SelectStmt& group = blocks[ties.group_of(number)];
    const FromItem& item = from_item(block, number);
    if (group.columns.empty())
      group.from = item;
    else
      group.joins.push_back({JoinType::Cross, item});
    group.columns = block.columns;
    if (number > 0 && !add_parts(block.joins[number - 1].on_clause, number + 1)) return std::nullopt;
  }
  if (!add_parts(block.where_clause, sources)) return std::nullopt;
  std::erase_if(blocks, [](const SelectStmt& group) { return group.columns.empty(); });
  return blocks;
}

}  // namespace

std::optional<Expr> split_exists(const QueryContext& queries, const Expr& subquery) {
  const auto* exists = subquery.as<ExistsExpr>();
  if (exists == nullptr || !joins_all_rows(*exists->subquery) || !only_filters(*exists->subquery) ||
      any_expr(*exists->subquery, varies_by_call))
    return std::nullopt;
  const SelectStmt& block = *exists->subquery;
  const auto ties = TiedSources::find(block);
  if (!ties || ties->are_one_group()) return std::nullopt;
  for (size_t number = 0; number <= block.joins.size(); ++number)
    if (!never_fails(queries, block, from_item(block, number))) return std::nullopt;
  auto blocks = split(block, *ties);
  if (!blocks) return std::nullopt;
  std::vector<Expr> all;
  for (SelectStmt& group : *blocks) all.push_back(ExistsExpr{make_box<SelectStmt>(std::move(group))});
  Expr each = conjoin(std::move(all));
  return exists->negated ? Expr(UnaryExpr{UnOp::Not, boxed(std::move(each))}) : each;
}

}  // namespace vorlane
