#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/ids.h"
#include "txn/commit/slot_tables.h"
#include "txn/manager.h"
#include "txn/tree/btree.h"
#include "txn/write_pages.h"

namespace vorlane {

// The trees as a write transaction leaves them, the directory with its new records included.
struct CommitRequest {
  TableState default_tree;
  PageId catalog_root = kNoPage;
  std::vector<TouchedTable> tables;
  std::vector<uint32_t> gone_tables;  // hashes of names that no table has any more
  bool force = false;                 // write a new slot even if nothing has changed
};

// Makes the work of a write transaction the state of the database, and gives the generation of that state.
//
// Nothing that the state in force reaches is overwritten, so a failure leaves it as it was, and so does a
// crash. Either way the pages of the transaction are used up.
uint64_t commit(TxnManager& manager, WriteStart& start, WritePages& pages, const CommitRequest& request);

// Do ahead of the commit what it would do with the pages that the transaction has `written`: renew the hashes
// of all, and then put some of them into the file. No slot leads to these, so a rollback or a crash has
// nothing to undo.
void renew_hashes_ahead(const TxnManager& manager, const WriteStart& start, PageTable& pages,
                        std::span<const PageId> written);
void write_ahead(TxnManager& manager, WriteStart& start, const PageTable& pages, std::span<const PageId> ids);

}  // namespace vorlane
