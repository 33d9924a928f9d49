#pragma once

#include <span>
#include <string>
#include <string_view>

#include "sql/eval/bind_names.h"
#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"
#include "sql/tree/query.h"

namespace vorlane {

// Opens a query that stands in the FROM of a block. It works out only the columns that the block names:
//
//   SELECT COUNT(*) FROM (SELECT id, (SELECT MAX(day) FROM bill WHERE client = c.id) AS last FROM client c) q
//
// has NULL in the place of `last`, and no column of that name. `names` are those that CREATE VIEW gives to
// the first columns.
StreamPtr open_for_reader(const QueryContext& queries, const SelectQuery& query,
                          std::span<const std::string> names, const SelectStmt& reader);

// Whether a block needs no column of this name from a source that computes it of the columns in `scope`.
// Null: the reader is not known, and may read all.
bool does_without(const SelectStmt* reader, std::string_view name, const Expr& computed,
                  const ColumnScope& scope, SuppliedRows supplied);

}  // namespace vorlane
