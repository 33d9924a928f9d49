#include "sql/encoding/null_tests.h"

#include <algorithm>

#include "sql/eval/bind_names.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// The operand of which the expression asks nothing else. Null: there is none.
const Expr* find_tested_operand(const Expr& expr) {
  if (const auto* test = expr.as<IsNullExpr>()) return &*test->operand;
  if (const auto* test = expr.as<IsNotNullExpr>()) return &*test->operand;
  const auto* function = expr.as<FunctionExpr>();
  if (function == nullptr) return nullptr;
  const FunctionCall& call = *function->call;
  return call.name.view() == "COUNT" && call.args.size() == 1 && !call.distinct ? &call.args.front()
                                                                                : nullptr;
}

// A column is only tested when it is named as often as it is tested.
template <class Node>
std::vector<ColumnPosition> find_only_tested(const Node& node, const TableSchema& table) {
  if (!any_expr(node, find_tested_operand)) return {};
  std::vector<uint32_t> named(table.columns.size()), tested(table.columns.size());
  const auto count = [&](const Expr& expr, std::vector<uint32_t>& counts) {
    const uint32_t position = named_position(expr, table_scope(table), {});
    if (position < counts.size()) ++counts[position];
  };
  any_expr(node, [&](const Expr& expr) {
    count(expr, named);
    if (const Expr* operand = find_tested_operand(expr)) count(*operand, tested);
    return false;
  });
  std::vector<ColumnPosition> columns;
  for (size_t column = 0; column < named.size(); ++column)
    if (tested[column] != 0 && tested[column] == named[column])
      columns.push_back(static_cast<ColumnPosition>(column));
  return columns;
}

}  // namespace

std::vector<ColumnPosition> find_null_tests(const Expr& expr, const TableSchema& table) {
  return find_only_tested(expr, table);
}

std::vector<ColumnPosition> find_null_tests(const SelectStmt& block, const TableSchema& table) {
  const auto is_star = [](const SelectColumn& item) { return item.kind != SelectColumn::Expression; };
  if (std::ranges::any_of(block.columns, is_star)) return {};
  return find_only_tested(block, table);
}

}  // namespace vorlane
