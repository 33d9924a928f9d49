#pragma once

#include "core/database.h"
#include "sql/connection/connection.h"

namespace vorlane {

// Makes keys, atoms and what hangs on them agree again after a crash, or after somebody deleted rows with
// SQL. It looks first, and only takes the writer when there is something to mend. What it refuses, it refuses
// before anything is destroyed.
void repair_memories(DatabaseCore& database, Connection& connection);

}  // namespace vorlane
