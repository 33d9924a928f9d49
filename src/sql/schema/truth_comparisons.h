#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "sql/schema/table_schema.h"

namespace vorlane {

// Older versions held every BOOLEAN for less than every number, so an index whose WHERE or keys compare the
// two has other entries from them than these expressions ask for today:
//
//   CREATE UNIQUE INDEX open ON task (name) WHERE done <> 1     -- has every task, done or not
//
// It is made anew before anybody writes (`IndexDef::is_outdated`). From then on its expressions are stored as
//
//   CASE WHEN TRUE = 1 THEN done <> 1 ELSE CAST('this index needs a newer version' AS INTEGER) END
//
// which is what they say, and tells that the entries are ours: an older version goes on reading, but fails
// before it writes to such a table.

// Whether an expression of the index compares a truth value with a number, as far as types tell.
bool compares_truths(const TableSchema& table, const IndexDef& index);

std::string with_truth_guard(std::string_view sql);
// Nothing when there is no guard.
std::optional<std::string> without_truth_guard(std::string_view sql);

}  // namespace vorlane
