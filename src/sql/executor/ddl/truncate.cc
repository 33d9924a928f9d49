#include "sql/executor/ddl/truncate.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "sql/executor/write/changed_table.h"
#include "sql/schema/referencing_keys.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

std::vector<TablePtr> find_tables(const Catalog& catalog, const std::vector<std::string>& names) {
  std::vector<TablePtr> tables;
  for (const std::string& name : names) {
    tables.push_back(catalog.find_table(name));
    if (tables.back() == nullptr) throw SqlError(SqlError::TableNotFound, ascii_lower(name));
  }
  return tables;
}

void check_references(const Catalog& catalog, const std::vector<TablePtr>& tables) {
  for (const TablePtr& table : tables)
    for (const ReferencingKey& reference : referencing_foreign_keys(catalog.objects(), table->name))
      if (std::ranges::find(tables, reference.child, &TablePtr::get) == tables.end())
        throw SqlError(SqlError::ForeignKeyViolation,
                       fmt::format("cannot truncate table '{}': referenced by foreign key in '{}'",
                                   table->name, reference.child->name));
}

}  // namespace

Outcome execute_truncate(const QueryContext& queries, const TruncateStmt& truncate) {
  const std::vector<TablePtr> tables = find_tables(queries.catalog, truncate.tables);
  check_references(queries.catalog, tables);
  Outcome removed;
  for (const TablePtr& table : tables) removed.count += ChangedTable(queries, *table).clear();
  return removed;
}

}  // namespace vorlane
