#pragma once

#include <optional>

#include "sql/executor/query_context.h"
#include "sql/tree/query.h"

namespace vorlane {

// A view or derived table that joins tables, read by a block as if this joined them itself. Then keys lead on
// from one table to the next, whichever of them the block begins with, and LIMIT ends early:
//
//   bill_list   SELECT b.id AS id, b.day AS day, c.name AS client FROM bill b JOIN client c ON c.id =
//   b.client
//
//   before      SELECT l.client FROM item i JOIN bill_list l ON l.id = i.bill
//   after       SELECT l.client FROM item i
//                 JOIN (SELECT id AS id, day AS day, client AS ? FROM bill) l
//                 JOIN (SELECT id AS ??, name AS client FROM client) l ON l.?? = l.? AND l.id = i.bill
//
// Both parts go by the name of the view, and have its columns between them. So whatever names a column in the
// block, or in a subquery there, means what it meant. The columns that only the view's conditions read have
// names that nobody can write.
//
// Nothing: the block reads no such view, or the rows, their order or the errors could become others.
std::optional<SelectStmt> join_tables_of_views(const QueryContext& queries, const SelectStmt& block);

}  // namespace vorlane
