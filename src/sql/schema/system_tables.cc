#include "sql/schema/system_tables.h"

#include "base/ascii.h"
#include "sql/schema/information_schema.h"

namespace vorlane {

const SystemTable* find_system_table(const Catalog& catalog, std::string_view name) {
  for (const SystemTable& table : information_schema_tables())
    if (equals_ignore_case(table.name, name))
      return catalog.relation_exists(name) || catalog.find_view(name) != nullptr ? nullptr : &table;
  return nullptr;
}

}  // namespace vorlane
