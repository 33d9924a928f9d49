#pragma once

#include "io/page_io.h"
#include "txn/manager.h"

namespace vorlane {

// Copies the last commit of a database into an empty file, which lies on stable storage at the end. Pages
// keep their numbers and their seals, so the copy belongs to the same keys; what was free is a hole in it.
//
// Writers are refused meanwhile, as the copy is refused with `WriteTransactionActive` while there is one. A
// page that cannot be read ends it: a copy is a whole one or none. The caller removes what is left then.
void backup_to(TxnManager& manager, PageIo& copy);

}  // namespace vorlane
