#pragma once

#include "sql/planner/relation.h"
#include "sql/value/statement_context.h"
#include "txn/txn.h"

namespace vorlane {

class OpenBlock;
struct TableSelect;

// Runs the plan of a block over one table, be it new or kept: reads what the block needs of the rows that
// WHERE lets pass, and makes of them what the rest of it says.
Relation select_from_table(Txn& txn, const TableSelect& plan, const StatementContext& context);

// The same for a sink, which gets the rows as from a BatchProducer. Their columns are `plan.block.output`.
void select_from_table(Txn& txn, const TableSelect& plan, const StatementContext& context,
                       const BatchSink& sink);

// The same for many runs in one context, which share a block of `plan.block`.
void select_from_table(Txn& txn, const TableSelect& plan, OpenBlock& block, const BatchSink& sink);

// The same for a block with LIMIT and slots in its WHERE, if no more than so many of the first rows are
// enough. Else this gives false, and has handed on nothing.
bool select_from_few_rows(Txn& txn, const TableSelect& plan, OpenBlock& block, uint64_t most_rows,
                          const BatchSink& sink);

}  // namespace vorlane
