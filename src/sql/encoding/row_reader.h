#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "sql/encoding/decode_plan.h"
#include "sql/encoding/scan_filter.h"
#include "sql/eval/bind_names.h"

namespace vorlane {

// The WHERE of a scan: filters that all must pass, or else an expression that must be true, or nothing.
struct ScanCondition {
  std::vector<ScanFilter> filters;
  std::optional<Expr> expr;  // without subqueries
  SuppliedRows supplied = SuppliedRows::any();
};

// Reads the rows of a table that meet a condition, and decodes no more of the others than that takes: nothing
// for filters, the columns that it reads for an expression. Made once, before a loop over rows; any number of
// threads may read it. The table and `wanted` outlive it.
class RowReader {
 public:
  RowReader(const TableSchema& table, ScanCondition condition, const DecodePlan& wanted);

  // False: the row does not meet the condition. Else `values`, a row as wide as the table, has the columns
  // that were asked for; what else it holds is left over.
  bool read(std::string_view key, std::string_view row, Row& values, const StatementContext& context) const {
    if (!passes(key, row, values, context)) return false;
    decode(key, row, values, context);
    return true;
  }

  // The same in two steps, over the same `values`.
  bool passes(std::string_view key, std::string_view row, Row& values,
              const StatementContext& context) const {
    for (const ScanFilter& filter : condition_.filters)
      if (!filter.passes(key, row, context)) return false;
    return !condition_.expr || makes_expr_true(key, row, values, context);
  }
  void decode(std::string_view key, std::string_view row, Row& values,
              const StatementContext& context) const {
    values.resize(width_);
    rest().decode_row(key, row, values, context);
  }

  // Whether these steps look at more than the key.
  bool tests_row() const noexcept { return tests_row_; }
  bool decodes_row() const noexcept { return rest().reads_row(); }

 private:
  bool makes_expr_true(std::string_view key, std::string_view row, Row& values,
                       const StatementContext& context) const;
  const DecodePlan& rest() const noexcept { return after_ ? *after_ : *wanted_; }

  size_t width_;  // of the table
  const DecodePlan* wanted_;
  ScanCondition condition_;
  bool tests_row_;

  // With an expression: the table's names, what it reads, and what is left for a row that passes.
  const ColumnScope* scope_ = nullptr;
  std::optional<DecodePlan> before_;
  std::optional<DecodePlan> after_;
};

}  // namespace vorlane
