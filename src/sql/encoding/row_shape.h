#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "sql/encoding/decode_plan.h"

namespace vorlane {

// What a scan makes of each stored row: the values of some expressions over the table. Where they are plain
// columns, each once, their values go straight from the stored bytes into the output row. Made once, before a
// loop over rows; any number of threads may read it. The table outlives it.
class ScanRowShape {
 public:
  // Without subqueries, which only the general road knows.
  ScanRowShape(const TableSchema& table, std::vector<Expr> outputs);

  // `buffer` is room for the row of the table, which a loop keeps.
  Row decode_stored_row(std::string_view key, std::string_view row, Row& buffer,
                        const StatementContext& statement) const;

  // What a row of the table must hold to be projected, and its output row. Values may be moved out of it.
  const std::vector<ColumnPosition>& columns() const noexcept { return plan_.columns(); }
  Row project_row(std::span<Value> values, const StatementContext& statement) const;

 private:
  const ColumnScope* scope_;   // of the table
  std::vector<Expr> outputs_;  // with their names as positions
  DecodePlan plan_;
  std::vector<ColumnPosition> moved_;    // the outputs, when they are plain columns, each once
  std::optional<ColumnDecoder> direct_;  // for these, unless one is computed
};

}  // namespace vorlane
