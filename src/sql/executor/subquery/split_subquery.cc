#include "sql/executor/subquery/split_subquery.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "sql/eval/bind_names.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/executor/subquery/tied_sources.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// The block of an EXISTS or a COUNT(*) that joins tables. Null: it is something else.
const SelectStmt* find_block(const Expr& subquery) {
  const SelectStmt* block = nullptr;
  if (const auto* exists = subquery.as<ExistsExpr>()) {
    if (only_filters(*exists->subquery)) block = &*exists->subquery;
  } else if (const auto* scalar = subquery.as<ScalarSubqueryExpr>()) {
    const SelectStmt& written = *scalar->subquery;
    if (written.columns.size() == 1 && written.columns.front().expr.as<CountStarExpr>() &&
        keeps_first_row(written))
      block = &written;
  }
  const bool joins_all = block != nullptr && !block->joins.empty() &&
                         std::ranges::all_of(block->joins, is_inner, &JoinClause::join_type);
  return joins_all && !any_expr(*block, varies_by_call) ? block : nullptr;
}

// Whether it is a table, or a view that leaves out rows of one by what never fails.
bool never_fails(const QueryContext& queries, const SelectStmt& block, const FromItem& item) {
  auto table = find_joined_table(queries, block, item);
  if (!table || !table->where) return table.has_value();
  bind_names(*table->where, table_scope(*table->table));
  return is_safe_condition(*table->where, known_columns(*table->table));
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

std::optional<Expr> split_subquery(const QueryContext& queries, const Expr& subquery) {
  const SelectStmt* const block = find_block(subquery);
  const auto ties = block != nullptr ? TiedSources::find(*block) : std::nullopt;
  if (!ties || ties->are_one_group()) return std::nullopt;
  for (size_t number = 0; number <= block->joins.size(); ++number)
    if (!never_fails(queries, *block, from_item(*block, number))) return std::nullopt;
  auto blocks = split(*block, *ties);
  if (!blocks) return std::nullopt;
  const auto* exists = subquery.as<ExistsExpr>();
  std::optional<Expr> all;
  for (SelectStmt& group : *blocks) {
    Expr one = exists ? Expr(ExistsExpr{make_box<SelectStmt>(std::move(group))})
                      : Expr(ScalarSubqueryExpr{make_box<SelectStmt>(std::move(group))});
    all = all ? binary(*std::move(all), exists ? BinOp::And : BinOp::Mul, std::move(one)) : std::move(one);
  }
  return exists && exists->negated ? Expr(UnaryExpr{UnOp::Not, boxed(*std::move(all))}) : all;
}

}  // namespace vorlane
