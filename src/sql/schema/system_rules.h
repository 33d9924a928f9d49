#pragma once

#include <string>

#include "sql/schema/table_schema.h"

namespace vorlane {

// Some expressions follow rules that the system brings along, and that its updates change: how the clocks of
// a country go, and which letters there are.
//
//   CREATE UNIQUE INDEX by_day ON visit ((DATE_TRUNC('day', at, 'America/Vancouver')))
//
// When Vancouver gives up changing its clocks, a day in winter begins an hour earlier there. Who looks for it
// then misses the entries from before, and a UNIQUE index takes the day twice. So the record of a table with
// such an index tells by which rules its entries were made. Under others, or without this, the index is made
// anew (`IndexState`).

// Whether rows may have other entries in an index when the rules change. Where that is hard to tell, they
// may.
bool follows_system_rules(const TableSchema& table, const IndexDef& index);
// Whether the same row may have other values in a column then.
bool follows_system_rules(const TableSchema& table, const TableColumn& column);

// The rules in force, as a short text that differs where they do.
const std::string& system_rules();

}  // namespace vorlane
