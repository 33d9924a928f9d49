#pragma once

#include "sql/schema/catalog.h"
#include "txn/write_txn.h"

namespace vorlane {

// Runs `work`, and puts trees and catalog back when it fails. The count of the transaction's changes goes
// back with them, so that the failure leaves an explicit transaction usable.
template <class Work>
void atomically(WriteTxn& txn, Catalog& catalog, Work&& work) {
  const Catalog before = catalog;
  const WriteTxn::Savepoint savepoint = txn.set_savepoint();
  try {
    work();
  } catch (...) {
    txn.roll_back_to(savepoint);
    catalog.restore(before);
    throw;
  }
  txn.release(savepoint);
}

}  // namespace vorlane
