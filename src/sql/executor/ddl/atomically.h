#pragma once

#include "sql/executor/ddl/ddl_context.h"

namespace vorlane {

// Runs `work`, and puts trees and catalog back when it fails. The count of the transaction's changes goes
// back with them, so that the failure leaves an explicit transaction usable.
template <class Work>
void atomically(const DdlContext& ddl, Work&& work) {
  const Catalog before = ddl.catalog;
  const WriteTxn::Savepoint savepoint = ddl.txn.set_savepoint();
  try {
    work();
  } catch (...) {
    ddl.txn.roll_back_to(savepoint);
    ddl.catalog.restore(before);
    throw;
  }
  ddl.txn.release(savepoint);
}

}  // namespace vorlane
