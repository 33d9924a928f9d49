#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "sql/schema/table_scope.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// The NOT NULL and CHECK constraints of a table, with names as positions. Rows that break them fail with
// `NotNullViolation` and `CheckViolation`.
class RowConstraints {
 public:
  explicit RowConstraints(const TableSchema& table);

  // Made once and kept with the schema.
  static const RowConstraints& of(const TableSchema& table) {
    return table.attachments.get<RowConstraints>(table);
  }

  // A row may break several. Of a new one every NOT NULL is tested first, of a changed one what each column
  // says.
  void check_new_row(std::span<const Value> row, const StatementContext& context) const;
  void check_changed_row(std::span<const Value> row, const StatementContext& context) const;
  // Of these columns alone.
  void check_not_null(std::span<const ColumnPosition> columns, std::span<const Value> row) const;

 private:
  // Only 0 and FALSE break a CHECK; a NULL passes.
  struct Check {
    std::string name;
    Expr expr;
  };
  struct ColumnConstraint {
    ColumnPosition position;
    bool nullable;
    std::optional<Check> check;
  };

  void check_not_null(const ColumnConstraint& column, std::span<const Value> row) const;
  void evaluate(const Check& check, std::span<const Value> row, const StatementContext& context) const;

  const TableSchema* table_;
  const ColumnScope* scope_;
  std::vector<ColumnConstraint> columns_;  // that have any
  std::vector<Check> checks_;              // of the table
};

}  // namespace vorlane
