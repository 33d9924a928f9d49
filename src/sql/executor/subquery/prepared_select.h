#pragma once

#include "sql/executor/subquery/subquery_slots.h"
#include "sql/planner/relation.h"
#include "sql/tree/query.h"

namespace vorlane {

// Whether an expression of the block that is evaluated for its rows holds a subquery. The tables of FROM are
// not looked into.
bool contains_subquery(const SelectStmt& select);

// Whether the block has neither joins nor such a subquery.
bool is_simple_block(const SelectStmt& select);

// A block with constants and slots in the place of these subqueries. Its columns keep their names.
class PreparedSelect {
 public:
  // The scope is that of the rows that FROM makes; it and the context outlive this.
  PreparedSelect(const QueryContext& queries, const SelectStmt& select, const ColumnScope& scope);

  // Whether no expression needs a subquery any more.
  bool is_plain() const noexcept { return slots_.empty(); }
  const SelectStmt& select() const noexcept { return select_; }

  // Takes out of WHERE what reads no slot. It is to be applied first, so that subqueries run only for the
  // rows that pass.
  std::optional<Expr> take_plain_conditions();

  // All that follows, for rows that have passed.
  Relation process(const BatchProducer& produce, const std::vector<SourceColumn>& columns);

 private:
  void prepare_columns();
  void prepare_having();
  void prepare_order();

  const QueryContext& queries_;
  const ColumnScope& scope_;
  const OuterRow row_;
  SubquerySlots slots_;
  SelectStmt select_;
};

}  // namespace vorlane
