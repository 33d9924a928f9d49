#include "sql/executor/aggregate/groups.h"

#include <fmt/format.h>

#include "base/cancel.h"
#include "sql/executor/aggregate/group_numbers.h"
#include "sql/planner/output_columns.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

const Expr& select_item(std::span<const SelectColumn> columns, int64_t position) {
  if (position < 1 || position > static_cast<int64_t>(columns.size()))
    throw SqlError(SqlError::InvalidValue, fmt::format("GROUP BY position {} out of range", position));
  const SelectColumn& column = columns[position - 1];
  if (column.kind != SelectColumn::Expression)
    throw SqlError(SqlError::Unsupported, "GROUP BY position references SELECT *");
  return column.expr;
}

const Expr& resolve_key(const Expr& item, std::span<const SelectColumn> columns, const ColumnScope& scope) {
  const auto* literal = item.as<LiteralExpr>();
  if (literal != nullptr && literal->value.tag() == ValueTag::Integer)
    return select_item(columns, literal->value.as_integer());
  const auto* name = item.as<ColumnExpr>();
  if (name == nullptr || scope.find(name->name) < ColumnScope::kAmbiguous) return item;
  const Expr* named = find_by_alias(columns, name->name);
  return named != nullptr ? *named : item;
}

}  // namespace

Groups::Groups(std::span<const uint32_t> group_of, size_t count)
    : rows_(group_of.size()), begins_(count + 1) {
  for (const uint32_t group : group_of) ++begins_[group + 1];
  for (size_t group = 0; group < count; ++group) begins_[group + 1] += begins_[group];
  std::vector<uint32_t> next(begins_.begin(), begins_.end() - 1);
  for (uint32_t row = 0; row < group_of.size(); ++row) rows_[next[group_of[row]]++] = row;
}

std::vector<Expr> group_by_keys(std::span<const Expr> items, std::span<const SelectColumn> columns,
                                const RowEvaluator& evaluate) {
  std::vector<Expr> keys;
  for (const Expr& item : items) keys.push_back(evaluate.bind(resolve_key(item, columns, evaluate.scope)));
  return keys;
}

Groups group_rows(const std::vector<Row>& rows, std::span<const Expr> keys, const RowEvaluator& evaluate) {
  std::vector<uint32_t> group_of(rows.size());
  if (keys.empty()) return Groups(group_of, 1);

  CancelTicker ticker(evaluate.cancel());
  ticker.poll();
  GroupNumbers numbers(keys, evaluate);
  for (size_t row = 0; row < rows.size(); ++row) {
    ticker.tick();
    group_of[row] = numbers.of(rows[row]);
  }
  const std::vector<uint32_t> order = numbers.in_order();
  std::vector<uint32_t> place(order.size());
  for (uint32_t i = 0; i < order.size(); ++i) place[order[i]] = i;
  for (uint32_t& group : group_of) group = place[group];
  return Groups(group_of, order.size());
}

}  // namespace vorlane
