#include "sql/executor/subquery/tied_sources.h"

#include <algorithm>
#include <numeric>

#include "base/ascii.h"
#include "sql/planner/equalities.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/safe_condition.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// Whether it leaves few of all pairs. Of `a.day > b.day` that is not to be expected.
bool says_equal(const Expr& condition) {
  return find_equal_sides(condition) || condition.as<InListExpr>() || condition.as<BetweenExpr>();
}

}  // namespace

TiedSources::TiedSources(size_t sources) : groups_(sources) { std::iota(groups_.begin(), groups_.end(), 0); }

std::optional<TiedSources> TiedSources::find(const SelectStmt& block) {
  TiedSources ties(block.joins.size() + 1);
  for (size_t join = 0; join < block.joins.size(); ++join)
    if (block.joins[join].source.is_lateral() || !ties.tie(block.joins[join].on_clause, block, join + 2))
      return std::nullopt;
  return ties.tie(block.where_clause, block, ties.groups_.size()) ? std::optional(std::move(ties))
                                                                  : std::nullopt;
}

std::optional<std::vector<size_t>> TiedSources::read_by(const Expr& condition, const SelectStmt& block,
                                                        size_t visible) {
  std::vector<size_t> read;
  const bool is_unclear = any_expr(condition, [&](const Expr& node) {
    const auto* column = node.as<QualifiedColumnExpr>();
    if (column == nullptr) return is_name(node) || is_subquery(node);
    for (size_t source = 0; source <= block.joins.size(); ++source)
      if (equals_ignore_case(from_item(block, source).qualifier(), column->table)) read.push_back(source);
    return !read.empty() && read.back() >= visible;  // there it means something around the block
  });
  return is_unclear ? std::nullopt : std::optional(std::move(read));
}

bool TiedSources::tie(const std::optional<Expr>& conditions, const SelectStmt& block, size_t visible) {
  if (!conditions) return true;
  for (const Expr* part : split_conjuncts(*conditions)) {
    const auto read = read_by(*part, block, visible);
    if (!read) return false;
    if (!any_expr(*part, says_equal)) continue;
    for (const size_t source : *read)
      std::ranges::replace(groups_, size_t{groups_[source]}, size_t{groups_[read->front()]});
  }
  return true;
}

std::optional<SelectStmt> split_untied(SelectStmt& block) {
  const size_t count = block.joins.size() + 1;
  const auto ties = TiedSources::find(block);
  const auto selected = TiedSources::read_by(block.columns.front().expr, block, count);
  if (!ties || !selected || !std::ranges::all_of(block.joins, is_inner, &JoinClause::join_type))
    return std::nullopt;
  const size_t group = ties->group_of(selected->empty() ? 0 : selected->front());
  const auto stays = [&](size_t source) { return ties->group_of(source) == group; };
  if (ties->are_one_group() || !std::ranges::all_of(*selected, stays)) return std::nullopt;

  SelectStmt left{.columns = block.columns}, taken{.columns = {{SelectColumn::Expression, CountStarExpr()}}};
  for (size_t source = 0; source < count; ++source) {
    SelectStmt& reader = stays(source) ? left : taken;
    if (reader.from == FromItem())
      reader.from = from_item(block, source);
    else
      reader.joins.push_back({JoinType::Cross, from_item(block, source)});
  }
  const auto add_parts = [&](const std::optional<Expr>& condition) {
    return !condition || std::ranges::all_of(split_conjuncts(*condition), [&](const Expr* part) {
      const auto read = TiedSources::read_by(*part, block, count);
      const bool is_left = std::ranges::all_of(*read, stays);
      add_conditions({*part}, (is_left ? left : taken).where_clause);
      return is_left || std::ranges::none_of(*read, stays);
    });
  };
  if (!std::ranges::all_of(block.joins, add_parts, &JoinClause::on_clause) || !add_parts(block.where_clause))
    return std::nullopt;
  block = std::move(left);
  return taken;
}

}  // namespace vorlane
