#pragma once

#include <span>

#include "sql/executor/write/insert_plan.h"

namespace vorlane {

// Makes the rows of an INSERT out of the values that it gives. Everything that it is made from outlives it.
class RowBuilder {
 public:
  RowBuilder(const InsertPlan& plan, const StatementContext& context)
      : table_(*plan.table), plan_(plan), generated_(generated_columns(table_)), context_(context) {}

  // Make a new row in `row`, which is as wide as the table and has NULLs or the last one: with values that
  // fit the columns, every DEFAULT and the generated columns. The VIRTUAL ones are among them, since a row
  // for which one fails could be neither read nor deleted. Constraints are not looked at. There is one value
  // for each target.
  void build(std::span<const Expr> values, std::span<Value> row) const;
  void build(const Batch& rows, size_t place, std::span<Value> row) const;

 private:
  void assign(size_t i, Value&& value, std::span<Value> row) const;
  void fill_in(std::span<Value> row) const;
  Value convert(Value value, const TableColumn& column) const;

  const TableSchema& table_;
  const InsertPlan& plan_;
  const std::vector<GeneratedColumn>& generated_;
  const StatementContext& context_;
};

}  // namespace vorlane
