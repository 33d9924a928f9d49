#pragma once

#include "base/cancel.h"
#include "txn/manager.h"
#include "txn/whole_file/findings.h"

namespace vorlane {

// Tests a whole database as it lies in its file: both commit slots and everything that either reaches. What
// is wrong stands in the report. Errors are `WriteTransactionActive`, since nobody may write meanwhile,
// `Interrupted`, and those of a file header that cannot be read. Readers are not disturbed.
IntegrityReport integrity_check(TxnManager& manager, const CancelFlag* cancel = nullptr);

}  // namespace vorlane
