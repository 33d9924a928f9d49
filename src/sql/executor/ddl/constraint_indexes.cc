#include "sql/executor/ddl/constraint_indexes.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "sql/schema/foreign_key.h"
#include "sql/schema/referencing_keys.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

std::vector<Collation> declared_collations(const TableSchema& table,
                                           std::span<const ColumnPosition> positions) {
  std::vector<Collation> collations;
  for (const ColumnPosition position : positions) collations.push_back(table.columns[position].collation);
  return collations;
}

bool has_unique_index(const TableSchema& table, std::span<const ColumnPosition> columns) {
  return std::any_of(table.indexes.begin(), table.indexes.end(),
                     [&](const IndexDef& index) { return index.unique && index.is_plain_over(columns); });
}

bool has_index(const Catalog& catalog, std::string_view name) {
  const auto& tables = catalog.objects().tables;
  return std::any_of(tables.begin(), tables.end(),
                     [&](const auto& entry) { return entry.second->find_index(name) != nullptr; });
}

// The name, or the first of name_1, name_2, ... that no index has.
std::string find_free_name(const TableSchema& table, const Catalog& catalog, const std::string& name) {
  std::string candidate = ascii_lower(name);
  for (int i = 1; table.find_index(candidate) != nullptr || has_index(catalog, candidate); ++i)
    candidate = ascii_lower(fmt::format("{}_{}", name, i));
  return candidate;
}

}  // namespace

void add_unique_indexes(TableSchema& table, std::span<const UniqueIndexDef> constraints) {
  for (size_t i = 0; i < constraints.size(); ++i) {
    const std::vector<ColumnPosition> columns = table.resolve_columns(constraints[i].columns);
    if (columns == table.primary_key || has_unique_index(table, columns)) continue;
    const std::string name = constraints[i].name.value_or(fmt::format("__uq_{}_{}", table.name, i));
    if (table.find_index(name) != nullptr) throw SqlError(SqlError::IndexAlreadyExists, name);
    table.indexes.push_back(
        IndexDef::for_columns(ascii_lower(name), columns, declared_collations(table, columns), true));
  }
}

void add_primary_key_index(TableSchema& table, const Catalog& catalog) {
  if (!lacks_primary_key_index(table)) return;
  table.indexes.push_back(
      IndexDef::for_columns(find_free_name(table, catalog, fmt::format("__pk_{}", table.name)),
                            table.primary_key, declared_collations(table, table.primary_key), true));
}

void add_foreign_key_indexes(TableSchema& table, const Catalog& catalog) {
  for (size_t i = 0; i < table.foreign_keys.size(); ++i) {
    const TableForeignKey& key = table.foreign_keys[i];
    const TableSchema* const parent = find_parent(catalog, table, key);
    if (parent == nullptr) throw SqlError(SqlError::TableNotFound, key.foreign_table);
    const std::vector<Collation> collations = resolve_referenced_columns(*parent, key).collations;
    if (find_child_index(table, key, collations) != nullptr) continue;
    const std::string name = fmt::format("__fk_{}_{}", table.name, key.name.value_or(std::to_string(i)));
    table.indexes.push_back(
        IndexDef::for_columns(find_free_name(table, catalog, name), key.columns, collations, false));
  }
}

}  // namespace vorlane
