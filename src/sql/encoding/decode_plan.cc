#include "sql/encoding/decode_plan.h"

#include <fmt/format.h>

#include <algorithm>
#include <numeric>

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
