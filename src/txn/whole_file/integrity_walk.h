#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "base/cancel.h"
#include "base/error.h"
#include "base/ids.h"
#include "buffer/page_pool.h"
#include "page/page.h"
#include "txn/commit/commit_slot.h"
#include "txn/page_id_set.h"
#include "txn/whole_file/findings.h"

namespace vorlane {

// What a walk has found of one tree.
struct IntegrityTreeStats {
  uint64_t entries = 0;
  uint32_t depth = 0;  // of the deepest leaf; 0: no leaf could be read
  PageId deepest_leaf = kNoPage;
  MerkleHash hash = {};  // of its contents; zeros when not all of them could be read
};

// Tests the pages that one commit reaches, as they lie in the file. A page that cannot be used is reported
// and left out with everything below it; the walk goes on. Only the cancel flag, which may be null, ends it
// with an exception.
class IntegrityWalk {
 public:
  IntegrityWalk(const PagePool& pages, const CommitSlot& slot, const CancelFlag* cancel,
                IntegrityReport& report) noexcept
      : slot(slot), cancel(cancel), pages_(pages), report_(report) {}

  // `recorded` is the hash that the commit slot has of the tree; zeros: none. `visit` gets each leaf of the
  // tree of named tables.
  IntegrityTreeStats walk_tree(PageId root, const MerkleHash& recorded);
  void walk_directory(PageId root, const std::function<void(PageId, const Page&)>& visit);

  // False, and reported, when the page was met before: it would have two uses.
  bool meet(PageId id);

  // Null when the page cannot be read.
  PagePtr read_page(PageId id);

  // The two above, for a page that something points to.
  PagePtr visit_page(PageId id);

  void report(IntegrityFinding::Kind kind, const std::vector<ErrorField>& fields) {
    report_.add(kind, fields);
  }

  bool has_met(PageId id) const { return met_.contains(id); }
  uint64_t met_count() const noexcept { return met_count_; }

  const CommitSlot& slot;
  const CancelFlag* const cancel;

 private:
  const PagePool& pages_;
  IntegrityReport& report_;
  PageIdSet met_;
  uint64_t met_count_ = 0;
};

}  // namespace vorlane
