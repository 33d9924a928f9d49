#pragma once

#include "sql/tree/expr.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// Works out whatever has one value for the whole statement, so that no row pays for it: `$1 * 2` becomes a
// literal, and a long IN list a set. What fails stays, and fails where a row asks for it.
void fold_constants(Expr& expr, const StatementContext& context);
// The same for a step that may serve the next row of a trigger, too: OLD and NEW stay. So do the values of
// rows around a query, always.
void fold_lasting_constants(Expr& expr, const StatementContext& context);

}  // namespace vorlane
