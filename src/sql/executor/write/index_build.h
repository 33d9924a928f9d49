#pragma once

#include "sql/schema/table_schema.h"
#include "sql/value/statement_context.h"
#include "txn/write_txn.h"

namespace vorlane {

// Makes the tree of an index that the table does not have yet, and fills it from the table's rows. Fails with
// `Unsupported` when the table cannot have such an index, with `UniqueViolation` when two rows collide in it,
// and with what computing its keys fails with.
void build_index(WriteTxn& txn, const TableSchema& table, const IndexDef& index,
                 const StatementContext& context);

}  // namespace vorlane
