#pragma once

#include <optional>
#include <vector>

#include "sql/eval/bind_names.h"
#include "sql/tree/query.h"

namespace vorlane {

// Takes what reads values around a block out of its WHERE, and out of its joins where that may be asked of
// the joined rows.
std::vector<Expr> take_compared(SelectStmt& block);

// Puts names of its own in the place of those in an expression, and what they mean among the source's
// columns.
void name_columns(Expr& expr, SelectStmt& source);

// An EXISTS that asks another one about its rows, as one over a join of both. So keys lead a run to the few
// kinds of its bill, where it would try all that there are:
//
//   before  SELECT 1 FROM kind k WHERE EXISTS (SELECT 1 FROM item i WHERE i.bill = $1 AND i.kind = k.id)
//   after   SELECT 1 FROM kind k CROSS JOIN item i WHERE i.bill = $1 AND i.kind = k.id
//
// Nothing where it asks none, or more than these. A bare name may have become ambiguous.
std::optional<SelectStmt> join_searches(const SelectStmt& block, SuppliedRows supplied);

// A block over joins as one over their rows, which are the same for all runs and can be kept:
//
//   before  SELECT COUNT(*) FROM item i JOIN product p ON p.id = i.product WHERE i.bill = $1 AND p.price > $2
//   after   SELECT COUNT(*) FROM (SELECT i.bill AS c0, p.price AS c1 FROM item i JOIN product p
//                                 ON p.id = i.product) joined WHERE c0 = $1 AND c1 > $2
//
// Nothing where no key leads from a run to its rows, or only the runs tie the sources together. `exists`:
// nobody reads the columns.
std::optional<SelectStmt> over_joined_rows(const SelectStmt& block, bool exists);

}  // namespace vorlane
