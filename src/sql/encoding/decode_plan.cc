#include "sql/encoding/decode_plan.h"

#include <fmt/format.h>

#include <algorithm>
#include <numeric>

#include "sql/tree/expr_traits.h"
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

std::vector<const GeneratedColumn*> virtual_among(const TableSchema& table,
                                                  std::span<const ColumnPosition> columns) {
  std::vector<const GeneratedColumn*> found;
  if (!table.has_virtual_columns) return found;
  for (const GeneratedColumn& generated : generated_columns(table))
    if (generated.column().is_virtual() && std::ranges::binary_search(columns, generated.column().position))
      found.push_back(&generated);
  return found;
}

// Those whose values can be read later, or never. In a row that is older than the column, the DEFAULT may be
// another each time.
std::vector<ColumnPosition> unread_among(const TableSchema& table, std::vector<ColumnPosition> columns) {
  std::erase_if(columns, [&](ColumnPosition position) {
    const auto& default_value = table.columns[position].default_value;
    return table.is_key_column(position) || (default_value && !expr_is_constant(default_value->expr));
  });
  return columns;
}

std::vector<ColumnPosition> all_columns(const TableSchema& table) {
  std::vector<ColumnPosition> columns(table.columns.size());
  std::iota(columns.begin(), columns.end(), ColumnPosition{0});
  return columns;
}

}  // namespace

DecodePlan::DecodePlan(const TableSchema& table, std::vector<ColumnPosition> columns,
                       std::vector<ColumnPosition> null_tests)
    : table_(&table),
      columns_(with_inputs(table, std::move(columns))),
      virtual_(virtual_among(table, columns_)),
      null_tests_(virtual_.empty() ? unread_among(table, std::move(null_tests))
                                   : std::vector<ColumnPosition>()),  // a VIRTUAL column may read the value
      stored_(make_decoder()) {}

const DecodePlan& DecodePlan::of_whole_row(const TableSchema& table) {
  struct WholeRow {
    explicit WholeRow(const TableSchema& table) : plan(table, all_columns(table)) {
      plan.refuses_null_ = false;
    }
    DecodePlan plan;
  };
  return table.attachments.get<WholeRow>(table).plan;
}

ColumnDecoder DecodePlan::make_decoder() const {
  std::vector<DecodeTarget> targets;
  for (const ColumnPosition column : columns_)
    if (!table_->columns[column].is_virtual()) targets.push_back({column, column, only_tests(column)});
  return {*table_, targets};
}

void DecodePlan::leave_out(const DecodePlan& earlier) {
  std::erase_if(columns_, [&](ColumnPosition column) {
    return std::ranges::binary_search(earlier.columns_, column) &&
           (only_tests(column) || !earlier.only_tests(column));
  });
  virtual_ = virtual_among(*table_, columns_);
  stored_ = make_decoder();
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
