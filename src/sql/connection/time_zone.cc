#include "sql/connection/time_zone.h"

#include <fmt/format.h>

#include "sql/datetime/zone_text.h"
#include "sql/executor/statement.h"
#include "sql/schema/schema_faults.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

TimeZone find_zone(const SetTimezoneStmt& set) {
  switch (set.setting) {
    case SetTimezoneStmt::Named:
      return parse_time_zone(set.zone_name);
    case SetTimezoneStmt::OffsetSeconds:
      return time_zone_from_offset_seconds(set.offset_seconds);
    case SetTimezoneStmt::Default:
    case SetTimezoneStmt::Local:
      break;
  }
  return TimeZone();
}

void check_no_dependence(const SchemaObjects& objects) {
  for (const auto& [name, table] : objects.tables)
    if (const auto found = find_stored_reader(*table, Reads::SessionZone))
      throw SqlError(SqlError::Unsupported,
                     fmt::format("cannot change the session time zone while {} uses session-dependent JSON "
                                 "path evaluation; rewrite or drop/recreate that definition first",
                                 found->definition));
}

}  // namespace

void set_time_zone(Session& session, const SetTimezoneStmt& set) {
  if (set.local && session.transaction == nullptr) throw SqlError(SqlError::NoActiveTransaction);
  const TimeZone zone = find_zone(set);
  if (zone != session.time_zone) {
    check_recovery(session.catalog);
    check_no_dependence(session.catalog.objects());
  }
  session.time_zone = zone;
  if (!set.local && session.transaction != nullptr) session.transaction->keep_time_zone(zone);
}

}  // namespace vorlane
