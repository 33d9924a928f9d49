#pragma once

#include <functional>
#include <vector>

#include "base/ids.h"
#include "buffer/allocator.h"
#include "page/page.h"
#include "txn/page_map.h"

namespace vorlane {

// The pages that the write transaction has read or written. A page that a reader or a savepoint may want
// never changes: the transaction copies it to a new id and changes the copy, and whatever pointed to the page
// must then point there. Pages that were written since the last savepoint bear the current transaction id,
// and change in place.
class WritePages {
 public:
  // What a savepoint remembers.
  using Mark = PageAllocator::Mark;

  // `load` gives the pages that lie in the file.
  WritePages(TxnId txn, PageAllocator allocator, std::function<PagePtr(PageId)> load)
      : first_txn_id_(txn), current_txn_id_(txn), allocator_(std::move(allocator)), load_(std::move(load)) {}
  ~WritePages();

  // Good until the page is changed or freed.
  const Page& page(PageId id) {
    const PagePtr* const known = find(id);
    return known != nullptr ? **known : load(id);
  }

  // Null when the transaction has not had this page yet.
  const PagePtr* find(PageId id) const {
    const auto found = map_.find(id);
    return found != map_.end() ? &found->second : nullptr;
  }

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
  // Nobody will go back to `mark`, nor to a later one; `before` is the last that stays, or null, and the
  // changes behind that bear `since` or a later id. The versions of pages that were kept for the others make
  // room for new pages: all at once, since some refer to others.
  void release(const Mark& mark, const Mark* before, TxnId since);
  // Gives the ids that are free again.
  std::vector<PageId> roll_back(const Mark& mark, TxnId next);

  // The pages here that bear this transaction id or a later one, in order.
  std::vector<PageId> written_since(TxnId txn) const;

  TxnId current_txn_id() const noexcept { return current_txn_id_; }
  PageAllocator& allocator() noexcept { return allocator_; }
  PageMap& map() noexcept { return map_; }

 private:
  const Page& load(PageId id);

  TxnId first_txn_id_;
  TxnId current_txn_id_;
  PageAllocator allocator_;
  std::function<PagePtr(PageId)> load_;
  PageMap map_;
};

}  // namespace vorlane
