#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "sql/executor/outcome.h"
#include "sql/schema/table_schema.h"
#include "sql/tree/query.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// A row of a table as it was and as it is. A new row was nothing before, a deleted one is nothing now.
struct ChangedRow {
  std::optional<Row> old_row;
  std::optional<Row> new_row;
};

// What a statement has changed. The rows are there when somebody asked for them.
struct MutationResult {
  uint64_t count = 0;
  std::vector<ChangedRow> rows;
};

// The items of RETURNING, with their names as positions. The table outlives it.
class Returning {
 public:
  Returning(const TableSchema& table, std::span<const SelectColumn> items);

  // What it makes of the rows, in their order.
  Relation apply(std::span<const ChangedRow> rows, const StatementContext& context) const;

 private:
  Row make_row(const ChangedRow& changed, const StatementContext& context) const;
  void append(const Row* row, Row& output) const;

  std::shared_ptr<const ColumnScope> scope_;  // not owned: the table keeps it
  std::vector<SourceColumn> columns_;
  std::vector<SelectColumn> items_;
};

// Nothing for a statement without the clause.
std::optional<Returning> plan_returning(const TableSchema& table,
                                        const std::optional<std::vector<SelectColumn>>& items);

Outcome make_outcome(const MutationResult& changed, const std::optional<Returning>& returning,
                     const StatementContext& context);

}  // namespace vorlane
