#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "sql/eval/eval_batch.h"
#include "sql/executor/select/block.h"
#include "sql/executor/subquery/subquery_slots.h"
#include "sql/tree/query.h"

namespace vorlane {

// Whether an expression of the block holds a subquery. The tables of FROM are not looked into.
bool contains_subquery(const SelectStmt& select);

// Whether the block has neither joins nor such a subquery.
bool is_simple_block(const SelectStmt& select);

// A block with constants and slots in the place of these subqueries. Its columns keep their names.
struct PreparedSelect {
  // The scope is that of the rows that FROM makes.
  PreparedSelect(const QueryContext& queries, SelectStmt block, const ColumnScope& scope);

  // The same slots for what `narrow_block` has made of `select`.
  std::shared_ptr<const PreparedSelect> with_block(SelectStmt narrower) const;
  // The block with its plain condition.
  SelectStmt with_whole_where() const;

  // The positions in these rows that slots read; some may come twice.
  std::vector<uint32_t> slot_columns() const;

  SelectStmt select;
  SlotQueries slots;
  // Where there are slots, the parts of WHERE that read none are taken out of it. They are tested first, so
  // that subqueries run only for the rows that pass.
  std::optional<Expr> plain_condition;
  Lasts lasts;

 private:
  void take_plain_condition();
};

// Runs a block as a SelectBlock does, be it prepared or without subqueries. It refers to all that it is
// given.
class OpenBlock {
 public:
  // Without subqueries, as for a SelectBlock.
  OpenBlock(const BlockPlan& plan, const RowEvaluator& evaluate);
  OpenBlock(const SelectStmt& select, const std::vector<SourceColumn>& columns, const RowEvaluator& evaluate);

  OpenBlock(const QueryContext& queries, std::shared_ptr<const PreparedSelect> prepared,
            const std::vector<SourceColumn>& columns, const ColumnScope& scope);

  const std::vector<SourceColumn>& output() const noexcept { return block_.output(); }
  const StatementContext& context() const noexcept { return evaluate_.context; }
  bool is_prepared() const noexcept { return prepared_ != nullptr; }

  // Of the rows of the source,
  void run(const BatchProducer& produce, const BatchSink& sink);
  // of those that meet the plain condition, which is all of WHERE where there are no slots,
  void run_after_plain_condition(const BatchProducer& produce, const BatchSink& sink,
                                 RowsLie lie = RowsLie::Anyhow);
  // or as a SelectBlock.
  void run_after_order(const BatchProducer& produce, const BatchSink& sink) {
    block_.run_after_order(produce, sink);
  }

 private:
  const std::shared_ptr<const PreparedSelect> prepared_;  // null: the block has no subqueries
  std::optional<SubquerySlots> slots_;                    // nor are there any of these
  const RowEvaluator evaluate_;
  const size_t width_ = 0;  // of the source, where there are
  SelectBlock block_;
  // Made when a run comes to them first.
  std::optional<Expr> plain_condition_;
  std::optional<BatchFilter> plain_filter_;
};

}  // namespace vorlane
