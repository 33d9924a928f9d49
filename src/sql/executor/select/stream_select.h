#pragma once

#include <functional>

#include "sql/value/statement_context.h"
#include "txn/txn.h"

namespace vorlane {

struct TableSelect;

// Hands the rows of a block to `visit` while they are read, where it makes one of each row that WHERE lets
// pass, and neither sorts nor cuts them. False, and nothing has happened, for any other block.
bool stream_select(Txn& txn, const TableSelect& plan, const StatementContext& context,
                   const std::function<void(Row&)>& visit);

}  // namespace vorlane
