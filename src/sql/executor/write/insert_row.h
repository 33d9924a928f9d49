#pragma once

#include <span>

#include "sql/executor/write/insert_plan.h"

namespace vorlane {

// Makes the rows of an INSERT out of the values that it gives. Everything that it is made from outlives it.
class RowBuilder {
 public:
  RowBuilder(const TableSchema& table, const InsertPlan& plan, const StatementContext& context) noexcept
      : table_(table), plan_(plan), context_(context) {}

  // Replace `row`, which is as wide as the table, by a new one: with values that fit the columns, every
  // DEFAULT and the generated columns that matter before the row is stored. Constraints are not looked at.
  // Fail with `InvalidValue` when there are too many or too few values.
  void build(std::span<const Expr> values, std::span<Value> row) const;
  void build(std::span<Value> values, std::span<Value> row) const;  // which are moved away

  // The rest of the generated columns, for RETURNING.
  void complete(std::span<Value> row) const;

 private:
  void place(size_t i, Value value, std::span<Value> row) const;
  void fill_in(std::span<Value> row) const;
  Value convert(Value value, const TableColumn& column) const;

  const TableSchema& table_;
  const InsertPlan& plan_;
  const StatementContext& context_;
};

}  // namespace vorlane
