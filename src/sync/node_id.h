#pragma once

#include <cstdint>

namespace vorlane {

class DatabaseCore;

// The random number by which a database, and every copy of it, signs its patches. The first call stores it,
// and fails while somebody else writes.
uint64_t sync_node_id(DatabaseCore& database);

}  // namespace vorlane
