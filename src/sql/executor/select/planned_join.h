#pragma once

#include <optional>
#include <vector>

#include "sql/eval/row_evaluator.h"
#include "sql/executor/query_context.h"
#include "sql/executor/row_batch.h"
#include "sql/executor/select/join_reader.h"
#include "sql/planner/join_plan.h"
#include "sql/tree/query.h"

namespace vorlane {

// The items of a block's FROM, joined as a JoinPlan says. The rows have only the columns that the rest of the
// block reads; apart from that, the block gives what it would give over `join_sources`, in the same order.
class PlannedJoin {
 public:
  // Nothing: no plan serves the block.
  static std::optional<PlannedJoin> make(const QueryContext& queries, const SelectStmt& select);

  const std::vector<SourceColumn>& columns() const noexcept { return columns_; }
  // Finds in them what the block's names mean.
  const ColumnScope& scope() const noexcept { return plan_.scope; }
  // What is left of the block's WHERE.
  const std::optional<Expr>& where() const noexcept { return plan_.where; }

  // Hands on the joined rows. Only once: it consumes what it has read.
  void run(const BatchSink& sink);

 private:
  PlannedJoin(const QueryContext& queries, std::vector<JoinSource> sources, JoinPlan plan);

  void run_step(size_t step, const PackedRows& left, const RowSink& sink);
  void restore_order(std::vector<Row>& rows) const;
  // The columns of the rows that a step has on its left.
  const std::vector<uint32_t>& layout_before(size_t step) const;

  const QueryContext& queries_;
  std::vector<JoinSource> sources_;
  JoinPlan plan_;
  std::vector<SourceColumn> columns_;
};

}  // namespace vorlane
