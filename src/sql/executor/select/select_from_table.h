#pragma once

#include <optional>

#include "sql/planner/relation.h"
#include "sql/value/statement_context.h"
#include "txn/txn.h"

namespace vorlane {

struct SelectBlock;
struct TableSelect;

// Runs the plan of a block over one table, be it new or kept: reads what the block needs of the rows that
// WHERE lets pass, and makes of them what the rest of it says.
Relation select_from_table(Txn& txn, const TableSelect& plan, const StatementContext& context);

// The same for many runs in one context, between which nothing changes but values in WHERE. The first run
// that needs the rest of the block leaves it in `kept` for the others.
Relation select_from_table(Txn& txn, const TableSelect& plan, const StatementContext& context,
                           std::optional<SelectBlock>& kept);

}  // namespace vorlane
