#pragma once

#include <optional>
#include <vector>

#include "sql/eval/eval_batch.h"
#include "sql/executor/select/block.h"
#include "sql/executor/subquery/subquery_slots.h"
#include "sql/tree/query.h"

namespace vorlane {

// Whether an expression of the block that is evaluated for its rows holds a subquery. The tables of FROM are
// not looked into.
bool contains_subquery(const SelectStmt& select);

// Whether the block has neither joins nor such a subquery.
bool is_simple_block(const SelectStmt& select);

// All that follows FROM in a block, with constants and slots in the place of these subqueries. Its columns
// keep their names.
class PreparedSelect {
 public:
  // The columns are those that FROM makes, and `scope` finds names among them. Both outlive this, as the
  // context does.
  PreparedSelect(const QueryContext& queries, SelectStmt select, const std::vector<SourceColumn>& columns,
                 const ColumnScope& scope);

  const SelectStmt& select() const noexcept { return select_; }
  bool has_slots() const noexcept { return !slots_.empty(); }
  std::vector<uint32_t> slot_columns() const { return slots_.read_columns(); }
  // Whether what its subqueries give holds for other rows around the block.
  bool serves_again() const noexcept { return serves_again_; }

  // Takes out of WHERE what reads no slot, for a source that tests it.
  std::optional<Expr> take_plain_conditions();

  // Once, after that and before the runs. Gives the columns of the result.
  const std::vector<SourceColumn>& bind();

  // As that of a SelectBlock. Subqueries run only for the rows that the other conditions let pass.
  void run(const BatchProducer& produce, const BatchSink& sink);

 private:
  void prepare_columns();
  void prepare_having();
  void prepare_order();

  const std::vector<SourceColumn>& columns_;
  SelectStmt select_;
  const OuterRow row_;
  SubquerySlots slots_;
  const RowEvaluator evaluate_;  // without the slots
  bool serves_again_;

  std::optional<Expr> plain_condition_;
  std::optional<BatchFilter> plain_filter_;
  std::optional<SelectBlock> block_;
};

}  // namespace vorlane
