#pragma once

#include <functional>
#include <string_view>

#include "sql/schema/table_schema.h"
#include "sql/value/statement_context.h"
#include "txn/txn.h"

namespace vorlane {

// Calls `visit(key, row)` for each row of a table, whole and in the order of the keys. Unlike a scan it lets
// trees change meanwhile. Rows are read some way ahead, so `visit` should leave the later ones alone.
void walk_rows(Txn& txn, const TableSchema& table, const StatementContext& context,
               const std::function<void(std::string_view, Row&)>& visit);

}  // namespace vorlane
