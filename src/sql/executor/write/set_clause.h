#pragma once

#include <span>
#include <vector>

#include "sql/encoding/generated_column.h"
#include "sql/eval/eval.h"
#include "sql/schema/table_schema.h"
#include "sql/tree/query.h"
#include "sql/value/statement_context.h"

namespace vorlane {

class ColumnBuffer;
class ColumnRows;
struct Batch;

// The SET list of an UPDATE, with its names as positions. The table outlives it.
class SetClause {
 public:
  explicit SetClause(const TableSchema& table)
      : table_(&table), scope_(&table_scope(table)), generated_(&generated_columns(table)) {}

  // `slots` has the results of subqueries and may be null. Fails with `ColumnNotFound` and
  // `CannotUpdateGeneratedColumn`.
  SetClause(const TableSchema& table, std::span<const Assignment> assignments,
            InputSlotSource* slots = nullptr);

  const ColumnScope& scope() const noexcept { return *scope_; }

  // Of several values for one column the last one counts. Fails with `CannotUpdateGeneratedColumn`.
  void assign(ColumnPosition column, Expr value);

  // What it makes of a row, with all generated columns computed anew. The values are those that the row gives
  // before any of them is assigned.
  Row apply(const Row& row, const StatementContext& context) const;
  // The same for values that see more than the row, such as EXCLUDED.
  Row apply(const EvalContext& context) const;

  // Only the columns that it names, into a row as wide as the table.
  void assign_values(const EvalContext& context, Row& changed) const;
  // The same for many rows, and NULL in all other columns.
  ColumnRows new_values(const ColumnRows& rows, const StatementContext& context) const;

  // Those that it names, even to leave them as they are; ascending.
  std::span<const ColumnPosition> columns() const noexcept { return columns_; }
  bool assigns(ColumnPosition column) const noexcept;
  bool assigns_any(std::span<const ColumnPosition> columns) const noexcept;
  // All columns of the indexes that have entries to move, since they read one of `columns`. Ascending.
  std::span<const ColumnPosition> entry_columns() const noexcept { return entry_columns_; }
  // They and the generated columns that are computed from them.
  std::vector<ColumnPosition> touched_columns() const;

 private:
  Value convert(Value value, ColumnPosition position) const;
  void append_values(const Batch& values, std::span<ColumnBuffer> columns) const;

  const TableSchema* table_;
  const ColumnScope* scope_;  // of the table
  const std::vector<GeneratedColumn>* generated_;
  std::vector<Expr> values_;
  std::vector<ColumnPosition> targets_;  // of each value
  std::vector<ColumnPosition> columns_;
  std::vector<ColumnPosition> entry_columns_;
  InputSlotSource* slots_ = nullptr;
};

}  // namespace vorlane
