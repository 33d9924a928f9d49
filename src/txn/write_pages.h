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
// is, and when it is freed its number serves the next one, unless a reader may look for it in the file. The
// transaction id in its header tells which of the two a page is, since every savepoint makes another id
// current, and new pages bear that:
//
//   first_txn_id_      fixed_until_
//         v                  v
//   ------|------------------|------------------> ids
//    committed    savepoints    only the trees
//     trees        have them    of now have them
class WritePages {
 public:
  // What a savepoint remembers.
  struct Mark {
    PageAllocator::Mark ids;
    TxnId fixed_until;
  };

  // `load` gives the pages that lie in the file. `give_up` hears of one that no tree and no savepoint has any
  // more, and says whether its number may serve another page.
  WritePages(
      TxnId txn, PageAllocator allocator, std::function<PagePtr(PageId)> load,
      std::function<bool(PageId)> give_up = [](PageId) { return true; })
      : first_txn_id_(txn),
        current_txn_id_(txn),
        fixed_until_(txn),
        allocator_(std::move(allocator)),
        load_(std::move(load)),
        give_up_(std::move(give_up)) {}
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
  // Frees what was kept for this savepoint and later ones alone: nobody will go back there.
  void release(const Mark& mark);
  // Goes back to the savepoint, which stays. Gives the ids that are free again.
  std::vector<PageId> roll_back(const Mark& mark, TxnId next);

  // The pages are about to go into the file. They may come back and change; new ones bear another id.
  void note_spill(TxnId next) noexcept { current_txn_id_ = next; }
  // A reader needs them in the file as they are: none of them changes any more, whatever is released.
  void keep_spilled() noexcept { fixed_until_ = always_fixed_until_ = current_txn_id_; }

  // The pages here that bear this transaction id or a later one, in order.
  std::vector<PageId> written_since(TxnId txn) const;

  TxnId current_txn_id() const noexcept { return current_txn_id_; }
  PageAllocator& allocator() noexcept { return allocator_; }
  PageTable& table() noexcept { return table_; }

 private:
  const Page& load(PageId id);

  TxnId first_txn_id_;            // pages with earlier ids were committed
  TxnId current_txn_id_;          // new pages bear it
  TxnId fixed_until_;             // pages with earlier ids never change, until a release sets this back,
  TxnId always_fixed_until_ = 0;  // though never to before this

  // Every page here that the transaction wrote is reached from a tree, as it is now or was at a savepoint
  // that is not released, or when keep_spilled() was called. So is all that the page refers to, and who
  // hashes a leaf counts on that: he needs the first page of each long value. It holds since
  //
  //   - a page with an id before fixed_until_ is as it was when that id was drawn, so it refers to such pages
  //     only, and none of them is let go;
  //   - what was freed behind a savepoint waits in the allocator until that is released. Then all of it that
  //     no earlier savepoint has goes at once, the leaves together with their long values.

  PageAllocator allocator_;
  std::function<PagePtr(PageId)> load_;
  std::function<bool(PageId)> give_up_;
  PageTable table_;
};

}  // namespace vorlane
