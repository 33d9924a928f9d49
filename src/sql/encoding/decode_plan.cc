#include "sql/encoding/decode_plan.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <numeric>

#include "sql/schema/table_scope.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// The columns and all that the VIRTUAL ones among them read, directly or through others; ascending.
std::vector<ColumnPosition> with_inputs(const TableSchema& table, std::vector<ColumnPosition> columns) {
  std::vector<bool> wanted(table.columns.size());
  for (const ColumnPosition column : columns) wanted[column] = true;
  for (bool grows = table.has_virtual_columns; grows;) {
    grows = false;
    for (const GeneratedColumn& generated : generated_columns(table)) {
      if (!generated.column().is_virtual() || !wanted[generated.column().position]) continue;
      for (const ColumnPosition input : generated.reads()) {
        grows |= !wanted[input];
        wanted[input] = true;
      }
    }
  }
  columns.clear();
  for (size_t column = 0; column < wanted.size(); ++column)
    if (wanted[column]) columns.push_back(static_cast<ColumnPosition>(column));
  return columns;
}

// The columns that an expression reads, but for those of which it asks nothing but whether they are NULL.
void collect_values(const Expr& expr, const TableSchema& table, std::vector<ColumnPosition>& columns) {
  const auto is_column = [](const Expr& node) {
    return node.as<ColumnExpr>() || node.as<QualifiedColumnExpr>();
  };
  const bool tests_null = expr.as<IsNullExpr>() || expr.as<IsNotNullExpr>();
  if (is_column(expr)) std::ranges::copy(expr_column_positions(expr, table), std::back_inserter(columns));
  for_each_child(expr, [&](const Expr& child) {
    if (!tests_null || !is_column(child)) collect_values(child, table, columns);
  });
}

std::vector<DecodeTarget> stored_among(const TableSchema& table, std::span<const ColumnPosition> columns) {
  std::vector<DecodeTarget> targets;
  for (const ColumnPosition column : columns)
    if (!table.columns[column].is_virtual()) targets.push_back({column, column});
  return targets;
}

std::vector<const GeneratedColumn*> virtual_among(const TableSchema& table,
                                                  std::span<const ColumnPosition> columns) {
  std::vector<const GeneratedColumn*> found;
  if (!table.has_virtual_columns) return found;
  for (const GeneratedColumn& generated : generated_columns(table))
    if (generated.column().is_virtual() && std::ranges::binary_search(columns, generated.column().position))
      found.push_back(&generated);
  return found;
}

std::vector<ColumnPosition> all_columns(const TableSchema& table) {
  std::vector<ColumnPosition> columns(table.columns.size());
  std::iota(columns.begin(), columns.end(), ColumnPosition{0});
  return columns;
}

}  // namespace

DecodePlan::DecodePlan(const TableSchema& table, std::vector<ColumnPosition> columns)
    : table_(&table),
      columns_(with_inputs(table, std::move(columns))),
      stored_(table, stored_among(table, columns_)),
      virtual_(virtual_among(table, columns_)) {}

const DecodePlan& DecodePlan::of_whole_row(const TableSchema& table) {
  struct WholeRow {
    explicit WholeRow(const TableSchema& table) : plan(table, all_columns(table)) {
      plan.refuses_null_ = false;
    }
    DecodePlan plan;
  };
  return table.attachments.get<WholeRow>(table).plan;
}

DecodePlan DecodePlan::for_condition(const TableSchema& table, const Expr& condition,
                                     const DecodePlan& wanted) {
  DecodePlan plan(table, expr_column_positions(condition, table));
  std::vector<ColumnPosition> read;
  collect_values(condition, table, read);
  std::vector<DecodeTarget> values, null_tests;
  for (const DecodeTarget target : stored_among(table, plan.columns_)) {
    const bool is_read = table.is_key_column(target.column) || std::ranges::count(read, target.column) > 0 ||
                         std::ranges::binary_search(wanted.columns_, target.column) || !plan.virtual_.empty();
    (is_read ? values : null_tests).push_back(target);
  }
  if (!null_tests.empty()) plan.stored_ = ColumnDecoder(table, values, null_tests);
  return plan;
}

void DecodePlan::remove_columns(std::span<const ColumnPosition> decoded) {
  std::erase_if(columns_, [&](ColumnPosition column) { return std::ranges::binary_search(decoded, column); });
  stored_ = ColumnDecoder(*table_, stored_among(*table_, columns_));
  virtual_ = virtual_among(*table_, columns_);
}

void DecodePlan::decode_row(std::string_view key, std::string_view row, std::span<Value> values,
                            const StatementContext& context) const {
  stored_.decode(key, row, values, context);
  // One that reads another behind it finds NULL, never the row before.
  for (const GeneratedColumn* generated : virtual_) values[generated->column().position] = Value();
  for (const GeneratedColumn* generated : virtual_) {
    const TableColumn& column = generated->column();
    Value value = generated->compute(values, context);
    if (value.is_null() && !column.nullable && refuses_null_)
      throw invalid_value(fmt::format("VIRTUAL generated column at position {} produced NULL but is NOT NULL",
                                      column.position));
    values[column.position] = std::move(value);
  }
}

Row DecodePlan::decode_row(std::string_view key, std::string_view row,
                           const StatementContext& context) const {
  Row values(table_->columns.size());
  decode_row(key, row, values, context);
  return values;
}

}  // namespace vorlane
