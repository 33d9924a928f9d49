#include "sql/schema/constraint_gaps.h"

#include <algorithm>

#include "sql/schema/foreign_key.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

bool lacks_primary_key_index(const TableSchema& table) {
  return needs_primary_key_index(table) &&
         std::none_of(table.indexes.begin(), table.indexes.end(),
                      [&](const IndexDef& index) { return index_backs_primary_key(table, index); });
}

bool is_backed(const SchemaObjects& objects, const TableSchema& child, const TableForeignKey& foreign_key) {
  const auto found = objects.tables.find(foreign_key.foreign_table);
  if (found == objects.tables.end()) return false;
  try {
    const ResolvedForeignKey resolved = resolve_foreign_key(*found->second, foreign_key);
    return has_child_index(child, foreign_key, resolved.collations);
  } catch (const SqlError&) {
    return false;  // the write that meets it says why
  }
}

bool has_unbacked_foreign_key(const SchemaObjects& objects, const TableSchema& table) {
  return std::any_of(table.foreign_keys.begin(), table.foreign_keys.end(),
                     [&](const TableForeignKey& key) { return !is_backed(objects, table, key); });
}

}  // namespace

bool has_child_index(const TableSchema& child, const TableForeignKey& foreign_key,
                     std::span<const Collation> referenced_collations) {
  return std::any_of(child.indexes.begin(), child.indexes.end(), [&](const IndexDef& index) {
    return index_backs_child(index, foreign_key, referenced_collations);
  });
}

void find_constraint_gaps(SchemaObjects& objects) {
  objects.pk_index_gap.reset();
  objects.fk_index_gap.reset();
  for (const auto& [name, table] : objects.tables) {
    if (!objects.pk_index_gap && lacks_primary_key_index(*table)) objects.pk_index_gap = table->name;
    if (!objects.fk_index_gap && has_unbacked_foreign_key(objects, *table))
      objects.fk_index_gap = table->name;
  }
}

}  // namespace vorlane
