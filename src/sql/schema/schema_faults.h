#pragma once

#include "sql/schema/catalog.h"

namespace vorlane {

// Looks for what older versions let pass and the engine cannot live with: constraints without the index that
// keeps them, which a connection builds before it writes, and stored expressions that call a volatile
// function, which the user must drop. Notes the first of each kind.
void find_schema_faults(SchemaObjects& objects);

}  // namespace vorlane
