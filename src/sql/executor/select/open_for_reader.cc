#include "sql/executor/select/open_for_reader.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "base/ascii.h"
#include "sql/eval/functions.h"
#include "sql/executor/query.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/output_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// Nobody can write this name. So whoever reads the column after all fails, and takes no NULL for its value.
const std::string kLeftOut("\0left out", 9);

// Of columns, from behind the last dot. Whatever a text may call a column, it ends like the column's own
// name. So where that ending is missing, nobody reads the column.
using Names = std::vector<std::string_view>;

std::string_view end_of(std::string_view name) { return name.substr(name.rfind('.') + 1); }

bool has(const Names& names, std::string_view name) {
  return std::ranges::any_of(
      names, [end = end_of(name)](std::string_view other) { return equals_ignore_case(other, end); });
}

// In subqueries as well: a name there can mean a column of the block around.
template <class Node>
void add_names(const Node& node, Names& names) {
  any_expr(node, [&](const Expr& expr) {
    if (const auto* column = expr.as<ColumnExpr>()) names.push_back(end_of(column->name));
    if (const auto* column = expr.as<QualifiedColumnExpr>()) names.push_back(end_of(column->column));
    return false;
  });
}

// What a block reads of its sources. Nothing: all.
std::optional<Names> find_read_names(const SelectStmt& block) {
  if (has_wildcard(block) && !block.read_of_star) return std::nullopt;
  Names names;
  if (block.read_of_star) names.assign(block.read_of_star->begin(), block.read_of_star->end());
  for_each_child(block, [&](const Expr& expr) { add_names(expr, names); });
  for (const JoinClause& join : block.joins)
    if (join.source.is_lateral()) add_names(join.source, names);
  return names;
}

// Whether GROUP BY or ORDER BY may mean an item of the select list by its position.
bool has_positions(const SelectStmt& block) {
  return any_child(block.group_by, [](const Expr& key) { return key.as<LiteralExpr>() != nullptr; }) ||
         std::ranges::any_of(block.order_by,
                             [](const OrderByItem& item) { return item.output_ordinal.has_value(); });
}

// The items of the select list that neither the reader names nor the rest of the block.
std::vector<size_t> find_unread_items(const SelectStmt& block, std::span<const std::string> names_outside,
                                      const Names& read) {
  Names read_inside;
  add_names(block.group_by, read_inside);
  add_names(block.having, read_inside);
  for (const OrderByItem& item : block.order_by)
    if (item.output_name) read_inside.push_back(end_of(*item.output_name));

  std::vector<size_t> unread;
  for (size_t i = 0; i < block.columns.size(); ++i) {
    const SelectColumn& item = block.columns[i];
    // Without GROUP BY, an aggregate makes one row of all, even if nobody reads it.
    if (is_wildcard(item) || expr_contains_window_function(item.expr) ||
        (block.group_by.empty() && expr_contains_aggregate(item.expr)))
      continue;
    const std::string name = output_name(item);
    if (!has(read, i < names_outside.size() ? names_outside[i] : name) && !has(read_inside, name))
      unread.push_back(i);
  }
  return unread;
}

// The columns of what a query reads. Nothing: only opening that tells.
std::optional<ColumnScope> find_scope(const QueryContext& queries, const SelectQuery& query) {
  if (!query.ctes.empty()) return std::nullopt;
  const auto& block = *query.body.as<SelectStmt>();
  std::vector<JoinItem> tables;
  for (size_t number = 0; number <= block.joins.size(); ++number) {
    auto table = find_joined_table(queries, block, from_item(block, number));
    if (!table) return std::nullopt;
    tables.push_back(*std::move(table));
  }
  return scope_of_items(tables);
}

// Whether the names outside of subqueries are columns there, and functions: who has misspelt one is to hear
// of it.
bool knows_names(const Expr& expr, const ColumnScope& scope, SuppliedRows supplied) {
  const auto is_unknown = [&](const Expr& node) {
    if (const auto* function = node.as<FunctionExpr>())
      return !is_aggregate_function(function->call->name, function->call->args.size()) &&
             find_scalar_function(*function->call) == nullptr;
    return is_name(node) && !supplied.have(node) && named_position(node, scope, supplied) >= scope.size();
  };
  return expr_has_subquery(expr) || !any_expr(expr, is_unknown);
}

// Null where the query has to be opened as it is written.
std::shared_ptr<const SelectQuery> leave_out_unread(const QueryContext& queries, const SelectQuery& query,
                                                    std::span<const std::string> names,
                                                    const SelectStmt& reader) {
  const auto* written = query.body.as<SelectStmt>();
  if (written == nullptr || written->distinct || has_positions(*written)) return nullptr;
  // Which of equal rows come first, hangs on the way to them, and that on the columns.
  if (written->limit || written->offset) return nullptr;
  const bool has_star = has_wildcard(*written);
  const std::optional<Names> read = find_read_names(reader);
  if (!read || (has_star && !names.empty())) return nullptr;
  std::vector<size_t> unread = find_unread_items(*written, names, *read);
  if (const auto scope = unread.empty() ? std::nullopt : find_scope(queries, query))
    std::erase_if(unread, [&](size_t i) {
      return !knows_names(written->columns[i].expr, *scope, SuppliedRows::of(queries.context));
    });
  if (unread.empty() && !has_star) return nullptr;

  auto narrower = std::make_shared<SelectQuery>(query);
  auto& block = *narrower->body.as<SelectStmt>();
  for (const size_t i : unread) {
    block.columns[i].alias = kLeftOut;
    block.columns[i].expr = Expr();
  }
  if (has_star) block.read_of_star.emplace(read->begin(), read->end());
  return narrower;
}

}  // namespace

StreamPtr open_for_reader(const QueryContext& queries, const SelectQuery& query,
                          std::span<const std::string> names, const SelectStmt& reader) {
  const auto narrower = leave_out_unread(queries, query, names, reader);
  StreamPtr stream = open_query(queries, narrower != nullptr ? *narrower : query);
  if (narrower != nullptr) stream->keep_alive(narrower, Lasts::Always);
  for (size_t i = 0; i < std::min(names.size(), stream->columns.size()); ++i)
    if (SourceColumn& column = stream->columns[i]; column.name != kLeftOut) {
      column.name = names[i];
      column.text_length = 0;
    }
  return stream;
}

bool does_without(const SelectStmt* reader, std::string_view name, const Expr& computed,
                  const ColumnScope& scope, SuppliedRows supplied) {
  if (reader == nullptr || has_wildcard(*reader) || !knows_names(computed, scope, supplied)) return false;
  const std::optional<Names> read = find_read_names(*reader);
  return read && !has(*read, name);
}

}  // namespace vorlane
