#pragma once

#include <string_view>
#include <vector>

#include "base/ids.h"
#include "io/page_io.h"
#include "page/page.h"
#include "txn/commit/commit_slot.h"
#include "txn/manager.h"
#include "txn/page_id_set.h"
#include "txn/snapshot_pages.h"
#include "txn/txn.h"

namespace vorlane {

// The last commit of a database, for those who copy it. While this lives nobody writes; readers go on.
class CopySource {
 public:
  // Throws `WriteTransactionActive`, or `DatabaseCorrupted` when the commit has two states of one table.
  explicit CopySource(TxnManager& manager);

  const CommitSlot& slot() const noexcept { return slot_; }

  // A page as it lies in the file, past the cache and with everything tested. Throws `DatabaseCorrupted` for
  // one that was taken before: no page has two uses.
  PagePtr take(PageId id);

  // The table with a name of the directory.
  TreeInfo find_table(std::string_view name);

  // The tables for whose names nobody has asked: those that only the commit slot knows.
  const std::vector<NamedTableEntry>& nameless_tables() const noexcept { return nameless_tables_; }

  // Makes the pages that were written to `copy` a database whose last commit is `slot`. It has no other, and
  // no page from `end` on.
  void finish(PageIo& copy, CommitSlot slot, PageId end);

 private:
  TxnManager& manager_;
  const WriterLock no_writer_;
  const CommitSlot slot_;
  const SnapshotPages pages_;
  PageIdSet taken_;
  std::vector<NamedTableEntry> nameless_tables_;
};

}  // namespace vorlane
