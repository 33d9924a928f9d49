#pragma once

#include <span>

#include "sql/eval/bind_names.h"
#include "sql/planner/known_column.h"
#include "sql/tree/query.h"

namespace vorlane {

// Whether no value of the column equals another one, as 0.0 does -0.0, and 'a' under NOCASE 'A'.
bool equals_only_itself(const KnownColumn& column, Collation collation);

// False where a block gives the same rows and errors in whichever order they pass its WHERE: it only counts,
// sums up INTEGERs and the like. `columns` are those of the scope.
bool sees_row_order(const SelectStmt& select, const ColumnScope& scope, std::span<const KnownColumn> columns,
                    SuppliedRows supplied);

}  // namespace vorlane
