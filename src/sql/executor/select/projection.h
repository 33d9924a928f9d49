#pragma once

#include <string>
#include <vector>

#include "sql/eval/row_evaluator.h"
#include "sql/planner/source_column.h"
#include "sql/tree/query.h"

namespace vorlane {

// The select list of a block, ready to be applied to its rows.
class Projection {
 public:
  Projection(std::span<const SelectColumn> items, const std::vector<SourceColumn>& source,
             const RowEvaluator& evaluate);

  // Consumes the rows: values that are only wanted once are moved.
  std::vector<Row> apply(std::vector<Row> rows) const;
  // For one row, into another that may be used again.
  void apply(const Row& row, Row& projected) const;

 private:
  bool passes_rows_on() const noexcept;
  bool narrows_rows() const noexcept;
  void move_columns(std::vector<Row>& rows) const;

  const RowEvaluator& evaluate_;
  size_t source_width_;
  std::vector<Expr> exprs_;  // one for each output column, bound
  std::vector<uint32_t>
      columns_;  // the source column of each, when all of them are columns and each another one
};

}  // namespace vorlane
