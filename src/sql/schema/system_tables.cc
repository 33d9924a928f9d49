#include "sql/schema/system_tables.h"

#include "base/ascii.h"
#include "sql/schema/information_schema.h"
#include "sql/schema/object_tables.h"
#include "sql/schema/zone_tables.h"

namespace vorlane {

namespace {

const SystemTable* find_in(std::span<const SystemTable> tables, std::string_view name) {
  for (const SystemTable& table : tables)
    if (equals_ignore_case(table.name, name)) return &table;
  return nullptr;
}

// Two tables have a short name as well.
std::string_view full_name(std::string_view name) {
  if (equals_ignore_case(name, "timezone_names")) return "pg_timezone_names";
  if (equals_ignore_case(name, "timezone_abbrevs")) return "pg_timezone_abbrevs";
  return name;
}

}  // namespace

const SystemTable* find_system_table(const Catalog& catalog, std::string_view name) {
  const SystemTable* table = find_in(information_schema_tables(), name);
  if (table == nullptr) table = find_in(object_tables(), name);
  if (table == nullptr) table = find_in(zone_tables(), full_name(name));
  const bool is_hidden =
      table != nullptr && (catalog.relation_exists(name) || catalog.find_view(name) != nullptr);
  return is_hidden ? nullptr : table;
}

}  // namespace vorlane
