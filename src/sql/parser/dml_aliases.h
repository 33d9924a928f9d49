#pragma once

#include <string_view>

#include "sql/tree/query.h"

namespace vorlane {

// An INSERT, UPDATE or DELETE may give its target an alias. Its executor knows the columns of the target, and
// OLD, NEW and EXCLUDED, but no alias: these functions turn each reference through the alias into one that it
// knows, and rename sources of subqueries that would capture such a name. They fail with `ColumnNotFound` for
// a qualifier that nothing declares, since an alias hides the table's own name.
void resolve_target_alias(InsertStmt& insert, std::string_view alias);
void resolve_target_alias(UpdateStmt& update, std::string_view alias);
void resolve_target_alias(DeleteStmt& deletion, std::string_view alias);

}  // namespace vorlane
