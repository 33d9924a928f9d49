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
// It is made anew before anybody writes (`IndexState`). From then on its expressions are stored as
//
//   CASE WHEN TRUE = 1 THEN done <> 1 ELSE CAST('this index needs a newer version' AS INTEGER) END
//
// which is what they say, and tells that the entries are ours: an older version goes on reading, but fails
// before it writes to such a table. Whatever index could not be made anew has a guard, which says that, too.
//
// The same is done where an index has a VIRTUAL column that reads a generated one behind it, which was NULL
// to older versions. And where it asks which of two JSONB documents comes first, since that was the order of
// their bytes: `meta -> 'stars' > '9'::JSONB`. These have a second guard in the first one, which begins with
// '-1'::JSONB < '1'::JSONB.

// What an index must be in its record at least, or its entries are not what we would make. Outdated: nothing
// in it has changed its meaning, as far as types tell.
IndexState least_state(const TableSchema& table, const IndexDef& index);

// An expression as it is stored, and what that tells of the index.
struct GuardedText {
  std::string sql;
  IndexState state;  // Outdated: there is no guard
  // An older version wanted to make the index anew, under other rules of the system (system_rules.h), and
  // failed at a guard that it does not know.
  bool failed_at_guard = false;
};
std::string with_guard(const GuardedText& text);
GuardedText without_guard(std::string_view stored);

}  // namespace vorlane
