#include "txn/whole_file/backup.h"

#include <algorithm>
#include <array>

#include "base/storage_error.h"
#include "page/leaf_node.h"
#include "txn/pending_free/chain_page.h"
#include "txn/tree/follow_chain.h"
#include "txn/tree/tree_walk.h"
#include "txn/whole_file/copy_source.h"

namespace vorlane {
namespace {

class Backup {
 public:
  Backup(TxnManager& manager, PageIo& copy) : file_(manager.io()), source_(manager), copy_(copy) {}

  void run() {
    const CommitSlot& slot = source_.slot();
    copy_tree(slot.root);
    if (slot.catalog_root != kNoPage) copy_tables(slot.catalog_root);
    for (const NamedTableEntry& table : source_.nameless_tables()) copy_tree(table.root);
    copy_free_page_list(slot.pending_free_head);
    source_.finish(copy_, slot, end_);
  }

 private:
  // Tests the page and copies it as it is.
  PagePtr copy_page(PageId id) {
    PagePtr page = source_.take(id);
    std::array<char, kSealedPageSize> sealed;
    file_.read_at(page_offset(id), sealed);
    copy_.write_at(page_offset(id), {sealed.data(), sealed.size()});
    end_ = std::max(end_, id + 1);
    return page;
  }

  void copy_tree(PageId root) {
    for (TreeWalk walk(root); !walk.done();) {
      const PagePtr page = copy_page(walk.next());
      if (!walk.enter(*page)) copy_values(*page);
    }
  }

  void copy_values(const Page& leaf) {
    for (size_t slot = 0; slot < leaf.num_cells(); ++slot) {
      const LeafCell cell = leaf_node::cell_at(leaf, slot);
      if (cell.type != ValueType::Overflow) continue;
      const OverflowRef value = OverflowRef::decode(cell.value);
      StrictChain chain(value, [this](PageId id) { return copy_page(id); });
      follow_overflow_chain(value, MerkleScheme::None, chain);
    }
  }

  void copy_tables(PageId directory) {
    for (TreeWalk walk(directory); !walk.done();) {
      const PagePtr page = copy_page(walk.next());
      if (walk.enter(*page)) continue;
      for (size_t slot = 0; slot < page->num_cells(); ++slot) {
        const LeafCell cell = leaf_node::cell_at(*page, slot);
        if (cell.type != ValueType::Tombstone) copy_tree(source_.find_table(cell.key).root);
      }
    }
  }

  void copy_free_page_list(PageId head) {
    for (PageId id = head; id != kNoPage;) {
      const PagePtr page = copy_page(id);
      if (page->page_type() != PageType::PendingFree) throw_invalid_page_type(*page);
      if (chain_page::entry_count(*page) > chain_page::kCapacity)
        throw StorageError(StorageError::DatabaseCorrupted);
      id = page->right_child();
    }
  }

  PageIo& file_;
  CopySource source_;
  PageIo& copy_;
  PageId end_ = 0;  // of the copy
};

}  // namespace

void backup_to(TxnManager& manager, PageIo& copy) { Backup(manager, copy).run(); }

}  // namespace vorlane
