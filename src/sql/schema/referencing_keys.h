#pragma once

#include <span>
#include <string_view>

#include "sql/schema/catalog.h"

namespace vorlane {

// A foreign key, and the table that declares it.
struct ReferencingKey {
  const TableSchema* child;
  const TableForeignKey* key;
};

// The foreign keys that refer to a table, by its stored name: its own among them, ordered by the names of
// their tables. They are worked out once and belong to `objects`.
std::span<const ReferencingKey> referencing_foreign_keys(const SchemaObjects& objects,
                                                         std::string_view table);

// The table that a foreign key of `child` refers to, which may be `child` itself, though the catalog may not
// have it yet; null when there is none.
const TableSchema* find_parent(const Catalog& catalog, const TableSchema& child, const TableForeignKey& key);

}  // namespace vorlane
