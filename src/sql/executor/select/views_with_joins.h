#pragma once

#include <optional>

#include "sql/executor/query_context.h"
#include "sql/tree/query.h"

namespace vorlane {

// A view or derived table that joins tables, read by a block as if this joined them itself. Then keys lead on
// from one table to the next, whichever of them the block begins with, and LIMIT ends early:
//
//   bills      SELECT b.id AS id, c.name AS name FROM bill b JOIN client c ON c.id = b.client
//
//   before     SELECT l.name FROM item i JOIN bills l ON l.id = i.bill
//   after      SELECT l.name FROM item i
//                CROSS JOIN (SELECT id AS id, client AS ?1 FROM bill) l
//                JOIN (SELECT id AS ?2, name AS name FROM client) l ON l.?2 = l.?1 AND l.id = i.bill
//
// Both parts go by the name of the view, and have its columns between them. So whatever names a column in the
// block, or in a subquery there, means what it meant. The columns that only the view's conditions read have
// names that nobody can write.
//
// So it is with a view that asks a subquery about its rows, where the block may want few of them. That moves
// to the WHERE of the block:
//
//   late       SELECT id, day FROM bill b WHERE NOT EXISTS (SELECT 1 FROM payment p WHERE p.bill = b.id)
//
//   before     SELECT l.day FROM late l WHERE l.id = 7
//   after      SELECT l.day FROM (SELECT id AS id, day AS day FROM bill) l
//              WHERE l.id = 7 AND NOT EXISTS (SELECT 1 FROM payment p WHERE p.bill = l.id)
//
// Nothing: the block reads no such view, or its names, rows or errors could become others.
std::optional<SelectStmt> join_tables_of_views(const QueryContext& queries, const SelectStmt& block);

}  // namespace vorlane
