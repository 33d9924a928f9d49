#pragma once

#include <optional>
#include <string>

#include "sql/schema/catalog.h"
#include "sql/tree/functions.h"

namespace vorlane {

// Looks for what older versions let pass and the engine cannot live with: constraints without the index that
// keeps them and indexes with other entries than they should have, which a connection builds before it
// writes, and stored expressions that call a volatile function, which the user must drop. Notes the first of
// each kind.
void find_schema_faults(SchemaObjects& objects);

// The same for a changed copy of `before`: it looks at the tables that have changed and at those that refer
// to them.
void update_schema_faults(SchemaObjects& objects, const SchemaObjects& before);

// A definition whose stored values depend on more than their row. Nobody can make one any more, but older
// versions let them pass.
struct StoredReader {
  std::string definition;  // generated column "t.c"
  const Expr& reader;      // the node in it that `find_reader` finds
};
std::optional<StoredReader> find_stored_reader(const TableSchema& table, Reads least);

}  // namespace vorlane
