#include "sql/executor/select/moved_subquery.h"

#include <span>
#include <string>
#include <type_traits>

#include "base/ascii.h"
#include "sql/executor/select/source_name.h"
#include "sql/executor/subquery/outer_references.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/output_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// Whether each name in FROM means the same in both places.
template <class Node>
bool has_same_sources(const Node& node, const QueryContext& inside, const QueryContext& outside) {
  const auto is_another = [&](const FromItem& item) {
    return item.is_named() && find_source(outside, item.name) != find_source(inside, item.name);
  };
  if constexpr (std::is_same_v<Node, SelectStmt>)
    for (size_t source = 0; source <= node.joins.size(); ++source)
      if (is_another(from_item(node, source))) return false;
  if constexpr (std::is_same_v<Node, SelectQuery>)
    if (!node.ctes.empty()) return false;
  return !any_child(node, [&](const auto& child) { return !has_same_sources(child, inside, outside); });
}

// Calls each source of this name otherwise. What the columns are called stays.
template <class Node>
void rename_sources(Node& node, const std::string& name, const std::string& other) {
  if constexpr (std::is_same_v<Node, Expr>)
    if (auto* const column = node.template as<QualifiedColumnExpr>();
        column != nullptr && equals_ignore_case(column->table, name))
      column->table = other;
  if constexpr (std::is_same_v<Node, SelectStmt>) {
    const auto rename = [&](FromItem& item) {
      if (equals_ignore_case(item.qualifier(), name)) item.alias = other;
    };
    rename(node.from);
    for (JoinClause& join : node.joins) rename(join.source);
    for (SelectColumn& column : node.columns)
      if (!is_wildcard(column)) column.alias = output_name(column);
  }
  for_each_child(node, [&](auto& child) { rename_sources(child, name, other); });
}

// Puts columns in the place of the parameters behind the `known` ones.
template <class Node>
void name_outer_values(Node& node, size_t known, std::span<const uint32_t> positions,
                       const std::function<Expr(uint32_t)>& column_at) {
  if constexpr (std::is_same_v<Node, Expr>)
    if (is_outer_value(node) && node.template as<ParameterExpr>()->number > known) {
      node = column_at(positions[node.template as<ParameterExpr>()->number - known - 1]);
      return;
    }
  for_each_child(node, [&](auto& child) { name_outer_values(child, known, positions, column_at); });
}

}  // namespace

bool move_out_of_view(SelectStmt& subquery, const OuterRow& row, const QueryContext& inside,
                      const QueryContext& outside, std::string_view name,
                      const std::function<Expr(uint32_t)>& column_at) {
  if (any_expr(subquery, is_subquery)) return false;  // it might run before there is a row
  const OuterReferences read = bind_outer_references(inside, row, subquery);
  if (read.has_unknown_name() || !has_same_sources(subquery, inside, outside)) return false;
  const std::string in_block = ascii_lower(name);
  rename_sources(subquery, in_block, '\0' + in_block);
  name_outer_values(subquery, inside.context.parameters.size(), read.positions(), column_at);
  return true;
}

}  // namespace vorlane
