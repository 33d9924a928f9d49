#pragma once

#include <span>
#include <vector>

#include "sql/schema/table_scope.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// A generated column, ready to be computed row by row: the names in its expression are positions.
class GeneratedColumn {
 public:
  GeneratedColumn(const TableSchema& table, const TableColumn& column);

  const TableColumn& column() const noexcept { return column_; }
  // The columns that must be in the row before.
  const std::vector<ColumnPosition>& reads() const noexcept { return reads_; }
  // Whether a text 'now' in one of them can make it depend on the clock.
  bool may_read_clock() const;

  // Converted to the column's type. Whether it may be NULL is for the caller to say.
  Value compute(std::span<const Value> row, const StatementContext& context) const;

 private:
  const TableColumn& column_;
  const ColumnScope& scope_;  // of the table
  bool strict_;
  std::vector<ColumnPosition> reads_;
  Expr expr_;
};

// Those of a table, each behind those that it reads. Made once and kept with the schema.
const std::vector<GeneratedColumn>& generated_columns(const TableSchema& table);

// Gives a row that is about to be written its generated columns. What they were before counts for none.
void compute_all(std::span<const GeneratedColumn> columns, std::span<Value> row,
                 const StatementContext& context);

}  // namespace vorlane
