#include "sql/connection/time_zone.h"

#include <fmt/format.h>

#include <optional>
#include <string>

#include "sql/datetime/zone_text.h"
#include "sql/executor/statement.h"
#include "sql/tree/expr_traits.h"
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

// Describes a definition of the table whose values would change with the zone. Nobody can make one any more,
// but older versions let them pass.
std::optional<std::string> find_zone_dependence(const TableSchema& table) {
  for (const TableColumn& column : table.columns)
    if (column.generated && find_instability(column.generated->expr))
      return fmt::format(R"(generated column "{}.{}")", table.name, column.name);
  for (const IndexDef& index : table.indexes) {
    for (const IndexKey& key : index.keys)
      if (const auto* computed = std::get_if<StoredExpr>(&key); computed && find_instability(computed->expr))
        return fmt::format(R"(expression key of index "{}" on table "{}")", index.name, table.name);
    if (index.predicate && find_instability(index.predicate->expr))
      return fmt::format(R"(predicate of partial index "{}" on table "{}")", index.name, table.name);
  }
  return std::nullopt;
}

void check_no_dependence(const SchemaObjects& objects) {
  for (const auto& [name, table] : objects.tables)
    if (const auto definition = find_zone_dependence(*table))
      throw SqlError(SqlError::Unsupported,
                     fmt::format("cannot change the session time zone while {} uses session-dependent JSON "
                                 "path evaluation; rewrite or drop/recreate that definition first",
                                 *definition));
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
