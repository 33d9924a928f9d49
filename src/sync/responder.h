#pragma once

#include <vector>

#include "sync/session.h"

namespace vorlane {

class DatabaseCore;

// Shows the peer the tables as they are now, and applies its patches, each in a transaction of its own, as
// long as nobody else has written. Gives a row for each patch, in their order. Fails with a SyncError or a
// StorageError; what was applied by then stays.
std::vector<SyncedTable> serve_sync_session(SyncTransport& peer, DatabaseCore& database);

}  // namespace vorlane
