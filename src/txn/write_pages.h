#pragma once

#include <functional>
#include <vector>

#include "base/ids.h"
#include "buffer/allocator.h"
#include "page/page.h"
#include "txn/page_table.h"

namespace vorlane {

// The pages that the write transaction has read or written.
//
// A page that a reader or a savepoint may want never changes: the transaction copies it to a new number and
// changes the copy, and whatever pointed to the page must then point there. Any other page changes where it
// is, and when it is freed its number serves the next one. The header of a page tells which of the two it is,
// since a new page or copy bears the id that is current then, and every savepoint makes another id current:
//
//   first_txn_id_          the last savepoint
//         v                        v
//   ------|------------------------|------------------------> ids
//     committed   for savepoints   changes in place
//
// So every page here that the transaction wrote is reached by the trees as they are now, or as they
// were at one of the savepoints, with all that it refers to. A commit and a spill rely on that: they hash
// such a page with the long values of its cells.
class WritePages {
 public:
  // What a savepoint remembers.
  struct Mark {
    PageAllocator::Mark ids;
    TxnId fixed_until;
  };

  // `load` gives the pages that lie in the file.
  WritePages(TxnId txn, PageAllocator allocator, std::function<PagePtr(PageId)> load)
      : first_txn_id_(txn),
        current_txn_id_(txn),
        fixed_until_(txn),
        allocator_(std::move(allocator)),
        load_(std::move(load)) {}
  ~WritePages();

  // Good until the page is changed or freed.
  const Page& page(PageId id) {
    const PagePtr* const known = find(id);
    return known != nullptr ? **known : load(id);
  }

  // Null when the transaction has not had this page yet.
  const PagePtr* find(PageId id) const noexcept { return table_.find(id); }

  // For pages that are wanted once: those that are loaded for this are not kept.
  PagePtr peek(PageId id) const {
    const PagePtr* const known = find(id);
    return known != nullptr ? *known : load_(id);
  }

  // A new, empty page.
  Page& add(PageType type);

  // The page for writing, under its own id or as a copy under a new one.
  Page& cow_page_for_write(PageId id);

  // For a page that nothing points to any more.
  void free(PageId id);

  // From here on the pages stay as they are, and changes bear another id.
  Mark set_savepoint(TxnId next);
  // Nobody will go back there, nor to a later savepoint. What was kept for these alone is freed.
  void release(const Mark& mark);
  // Gives the ids that are free again. The savepoint stays.
  std::vector<PageId> roll_back(const Mark& mark, TxnId next);

  // The pages are about to go into the file, and may be looked for there until the commit. So their numbers
  // serve no other page, though they themselves may come back and change.
  void note_spill(TxnId next) noexcept { current_txn_id_ = spilled_until_ = next; }
  // A reader needs them in the file as they are: none of them changes any more, whatever is released.
  void keep_spilled() noexcept { fixed_until_ = always_fixed_until_ = spilled_until_; }

  // The pages here that bear this transaction id or a later one, in order.
  std::vector<PageId> written_since(TxnId txn) const;

  TxnId current_txn_id() const noexcept { return current_txn_id_; }
  PageAllocator& allocator() noexcept { return allocator_; }
  PageTable& table() noexcept { return table_; }

 private:
  const Page& load(PageId id);

  // Pages with ids before each of these...
  TxnId first_txn_id_;            // were committed by others,
  TxnId current_txn_id_;          // (new ones bear this)
  TxnId fixed_until_;             // never change while this stands: a commit, savepoint or reader has them,
  TxnId always_fixed_until_ = 0;  // and these not even when it goes back with a release
  TxnId spilled_until_ = 0;       // may lie in the file

  PageAllocator allocator_;
  std::function<PagePtr(PageId)> load_;
  PageTable table_;
};

}  // namespace vorlane
