#include "txn/tree/free_tree.h"

#include <fmt/format.h>

#include "base/storage_error.h"
#include "page/leaf_node.h"
#include "txn/page_id_set.h"
#include "txn/tree/tree_walk.h"

namespace vorlane {
namespace {

// Frees every page once. Where two references lead to one page the file is damaged, and a page that was freed
// twice would be used twice.
class Release {
 public:
  // Gives the page, or null for one that is freed without knowing what it leads to.
  using Read = PagePtr (*)(const WritePages&, PageId);

  Release(WritePages& pages, Read read, const CancelFlag* cancel)
      : pages_(pages), read_(read), cancel_(cancel) {}

  void tree(PageId root) {
    for (TreeWalk walk(root); !walk.done();) {
      const PagePtr page = take(walk.next());
      if (page && !walk.enter(*page)) values(*page);
    }
  }

  void chain(PageId first, PageId end = 0) {
    for (PageId id = first; id != end;) {
      const PagePtr page = take(id);
      if (!page) return;
      if (page->page_type() != PageType::Overflow) throw_invalid_page_type(*page);
      id = page->right_child();
    }
  }

 private:
  void values(const Page& leaf) {
    for (size_t slot = 0; slot < leaf.num_cells(); ++slot) {
      const LeafCell cell = leaf_node::cell_at(leaf, slot);
      if (cell.type == ValueType::Overflow) chain(OverflowRef::decode(cell.value).first_page);
    }
  }

  PagePtr take(PageId id) {
    poll_cancel(cancel_);
    if (!freed_.insert(id))
      throw StorageError(StorageError::CorruptOverflowChain,
                         fmt::format("cycle or duplicate reference to page {}", id));
    PagePtr page = read_(pages_, id);
    pages_.free(id);
    return page;
  }

  WritePages& pages_;
  const Read read_;
  const CancelFlag* const cancel_;
  PageIdSet freed_;
};

PagePtr read_page(const WritePages& pages, PageId id) { return pages.peek(id); }

PagePtr read_page_unless_damaged(const WritePages& pages, PageId id) {
  try {
    return pages.peek(id);
  } catch (const StorageError& error) {
    switch (error.kind()) {
      case StorageError::PageTampered:
      case StorageError::ChecksumMismatch:
      case StorageError::Io:
        return {};
      default:
        throw;
    }
  }
}

}  // namespace

void free_overflow_chain(WritePages& pages, PageId first, PageId end, const CancelFlag* cancel) {
  Release(pages, read_page, cancel).chain(first, end);
}

void free_tree(WritePages& pages, PageId root, const CancelFlag* cancel) {
  Release(pages, read_page, cancel).tree(root);
}

void free_damaged_tree(WritePages& pages, PageId root, const CancelFlag* cancel) {
  Release(pages, read_page_unless_damaged, cancel).tree(root);
}

}  // namespace vorlane
