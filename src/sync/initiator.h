#pragma once

#include <cstdint>
#include <vector>

#include "sync/session.h"

namespace vorlane {

class DatabaseCore;

// Pushes to the peer what it may lack of every table, from one snapshot. Gives the tables that needed a
// patch, in the order of their names. Fails with a SyncError or a StorageError; the peer keeps the patches
// that it has applied by then.
std::vector<SyncedTable> run_initiator_session(SyncTransport& peer, DatabaseCore& database, uint64_t node_id);

}  // namespace vorlane
