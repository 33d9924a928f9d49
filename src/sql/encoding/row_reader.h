#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "sql/encoding/decode_plan.h"
#include "sql/encoding/scan_filter.h"

namespace vorlane {

// The WHERE of a scan: filters that all must pass, or else an expression that must be true, or nothing.
struct ScanCondition {
  std::vector<ScanFilter> filters;
  std::optional<Expr> expr;  // without subqueries
};

// Reads the rows of a table that meet a condition, and decodes no more of the others than that takes: nothing
// for filters, the columns that it reads for an expression. Made once, before a loop over rows; any number of
// threads may read it. The table outlives it.
class RowReader {
 public:
  // Without columns it reads what DecodePlan::of_whole_row gives.
  RowReader(const TableSchema& table, ScanCondition condition,
            std::optional<std::vector<ColumnPosition>> columns);

  // False: the row does not meet the condition. Else `values`, a row as wide as the table, has the columns
  // that were asked for; what else it holds is left over.
  bool read(std::string_view key, std::string_view row, Row& values, const StatementContext& context) const;

 private:
  const ColumnScope* scope_;  // of the table
  const DecodePlan* whole_row_;
  ScanCondition condition_;
  std::optional<DecodePlan> before_;  // what the expression reads
  std::optional<DecodePlan> after_;   // what is left for a row that passes; nothing: the whole row
};

}  // namespace vorlane
