#include "sql/planner/output_columns.h"

#include <fmt/format.h>

#include "base/ascii.h"
#include "sql/eval/comparison.h"
#include "sql/tree/expr_text.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

DataType output_type(const Expr& expr, const std::vector<SourceColumn>& source, const ColumnScope& scope) {
  const uint32_t position = named_position(expr, scope, {});
  if (position < source.size()) return source[position].data_type;
  return static_type(expr).value_or(ValueTag::Null);
}

}  // namespace

std::string output_name(const SelectColumn& item) {
  return item.alias ? *item.alias : expr_to_sql(item.expr);
}

SourceColumn named_output(const SelectColumn& item) {
  SourceColumn column{output_name(item)};
  if (item.is_named_by_text) column.text_length = column.name.size();
  return column;
}

const Expr* find_by_alias(std::span<const SelectColumn> items, std::string_view alias) noexcept {
  for (const SelectColumn& item : items)
    if (item.alias && equals_ignore_case(*item.alias, alias)) return &item.expr;
  return nullptr;
}

void expand_aliases(Expr& condition, std::span<const SelectColumn> items, const ColumnScope& source) {
  const auto* name = condition.as<ColumnExpr>();
  if (name == nullptr)
    for_each_child(condition, [&](Expr& child) { expand_aliases(child, items, source); });
  else if (source.find(name->name) == ColumnScope::kMissing)
    if (const Expr* named = find_by_alias(items, name->name)) condition = Expr(*named);
}

bool has_wildcard(const SelectStmt& select) noexcept {
  return std::ranges::any_of(select.columns, is_wildcard);
}

void replace_stars(std::vector<SelectColumn>& columns, const std::vector<SelectColumn>& given) {
  std::vector<SelectColumn> replaced;
  for (SelectColumn& column : columns) {
    if (column.kind == SelectColumn::AllColumns)
      replaced.insert(replaced.end(), given.begin(), given.end());
    else
      replaced.push_back(std::move(column));
  }
  columns = std::move(replaced);
}

std::vector<SourceColumn> output_columns(std::span<const SelectColumn> items,
                                         const std::vector<SourceColumn>& source, const ColumnScope& scope) {
  std::vector<SourceColumn> output;
  for (const SelectColumn& item : items) {
    if (item.kind != SelectColumn::Expression) {
      output.insert(output.end(), source.begin(), source.end());
      continue;
    }
    SourceColumn& column = output.emplace_back(named_output(item));
    column.data_type = output_type(item.expr, source, scope);
    column.collation = effective_collation(item.expr, scope).value_or(Collation::Binary);
  }
  return output;
}

std::vector<uint32_t> output_positions(std::span<const SelectColumn> items, const ColumnScope& source,
                                       SuppliedRows supplied) {
  std::vector<uint32_t> positions;
  for (const SelectColumn& item : items) {
    if (!is_wildcard(item)) {
      positions.push_back(named_position(item.expr, source, supplied));
      continue;
    }
    for (uint32_t position = 0; position < source.size(); ++position) positions.push_back(position);
  }
  return positions;
}

uint32_t find_sorted_column(const OrderByItem& item, const SelectStmt& select, const ColumnScope& source,
                            SuppliedRows supplied) {
  if (!item.output_ordinal) {
    const Expr* named = item.output_name ? find_by_alias(select.columns, *item.output_name) : &item.expr;
    return named != nullptr ? named_position(*named, source, supplied) : ColumnScope::kMissing;
  }
  const std::vector<uint32_t> output = output_positions(select.columns, source, supplied);
  return *item.output_ordinal < output.size() ? output[*item.output_ordinal] : ColumnScope::kMissing;
}

std::optional<uint32_t> resolve_output_reference(const OrderByItem& item, const ColumnScope& output) {
  if (item.output_ordinal) {
    if (*item.output_ordinal >= output.size())
      throw invalid_value(fmt::format("ORDER BY position {} out of range", *item.output_ordinal + 1));
    return item.output_ordinal;
  }
  if (item.output_name) return output.resolve(ascii_lower(*item.output_name));
  return std::nullopt;
}

}  // namespace vorlane
