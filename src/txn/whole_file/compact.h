#pragma once

#include "io/page_io.h"
#include "txn/manager.h"

namespace vorlane {

// As backup_to(), but the copy has only the pages that are in use, without gaps and in the order of their
// keys.
void compact_to(TxnManager& manager, PageIo& copy);

}  // namespace vorlane
