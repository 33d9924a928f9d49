#include "sql/executor/ddl/definition.h"

#include <tsl/robin_set.h>

#include "base/ascii.h"
#include "sql/schema/referencing_keys.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// The name under which the parent of a foreign key is stored. A TEMP table may refer to others of its
// session.
std::string find_parent_name(const Catalog& catalog, const TableSchema& table, std::string_view written_name,
                             const std::string& name) {
  if (equals_ignore_case(name, written_name)) return table.name;
  const TablePtr parent = is_temp_table(table.name) ? catalog.find_table(name) : nullptr;
  return parent != nullptr ? parent->name : name;
}

// `REFERENCES p` without columns means the primary key.
void refer_to_primary_key(const Catalog& catalog, const TableSchema& table, TableForeignKey& key) {
  const TableSchema* const parent = find_parent(catalog, table, key);
  if (parent == nullptr) return;
  for (const ColumnPosition column : parent->primary_key)
    key.referred_columns.push_back(parent->columns[column].name);
}

}  // namespace

TableColumn make_column(const ColumnSpec& spec, size_t position) {
  return {.name = ascii_lower(spec.name),
          .data_type = spec.data_type,
          .position = static_cast<ColumnPosition>(position),
          .nullable = spec.nullable,
          .default_value = spec.default_value,
          .check = spec.check,
          .check_name = spec.check_name,
          .generated = spec.generated,
          .generated_kind = spec.generated_kind,
          .collation = spec.collation};
}

std::vector<TableColumn> make_columns(std::span<const ColumnSpec> specs) {
  std::vector<TableColumn> columns;
  tsl::robin_set<std::string> names;
  for (const ColumnSpec& spec : specs) {
    columns.push_back(make_column(spec, columns.size()));
    if (!names.insert(columns.back().name).second) throw SqlError(SqlError::DuplicateColumn, spec.name);
  }
  return columns;
}

TableForeignKey make_foreign_key(const Catalog& catalog, const TableSchema& table,
                                 std::string_view written_name, const ForeignKeyDef& definition) {
  TableForeignKey key = {
      .columns = table.resolve_columns(definition.columns),
      .foreign_table = find_parent_name(catalog, table, written_name, definition.foreign_table),
      .referred_columns = definition.referred_columns,
      .name = definition.name,
      .deferrable = definition.deferrable,
      .initially_deferred = definition.initially_deferred,
      .on_delete = definition.on_delete,
      .on_update = definition.on_update};
  if (key.referred_columns.empty()) refer_to_primary_key(catalog, table, key);
  return key;
}

}  // namespace vorlane
