#pragma once

#include <functional>

#include "sql/value/statement_context.h"
#include "txn/txn.h"

namespace vorlane {

struct TableSelect;

// Hands the rows of a block to `visit` while they are read, where it makes one of each row that WHERE lets
// pass and does not sort them; it may cut them only if it computes nothing. False, and nothing has happened,
// for any other block.
bool stream_select(Txn& txn, const TableSelect& plan, const StatementContext& context,
                   const std::function<void(Row&)>& visit);

}  // namespace vorlane
