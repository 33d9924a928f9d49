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

// Runs such a block as a SelectBlock does. It refers to all that it is given.
class BlockWithSlots {
 public:
  BlockWithSlots(const QueryContext& queries, const PreparedSelect& prepared,
                 const std::vector<SourceColumn>& columns, const ColumnScope& scope);

  const std::vector<SourceColumn>& output() const noexcept { return block_.output(); }

  // Of the rows of the source,
  void run(const BatchProducer& produce, const BatchSink& sink);
  // and of those that meet the plain condition.
  void run_after_plain_condition(const BatchProducer& produce, const BatchSink& sink,
                                 RowsLie lie = RowsLie::Anyhow);

  // What runs behind the slots.
  SelectBlock& block() noexcept { return block_; }

 private:
  const PreparedSelect& prepared_;
  SubquerySlots slots_;
  const RowEvaluator evaluate_;
  const size_t width_;  // of the source
  SelectBlock block_;
  // Made when a run comes to them first.
  std::optional<Expr> plain_condition_;
  std::optional<BatchFilter> plain_filter_;
};

}  // namespace vorlane
