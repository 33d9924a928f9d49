#include "txn/whole_file/compact.h"

#include <tsl/robin_map.h>

#include <array>
#include <cstddef>
#include <utility>

#include "base/hash.h"
#include "base/storage_error.h"
#include "page/branch_node.h"
#include "page/leaf_node.h"
#include "txn/commit/merkle.h"
#include "txn/tree/find_leaf.h"
#include "txn/tree/follow_chain.h"
#include "txn/whole_file/copy_source.h"

namespace vorlane {
namespace {

// Copies each page once: it gets the next number, then whatever lies below it is copied, and then it is
// written with the new numbers and the new hash. Only the pages on the way down from a root are in memory.
class Compaction {
 public:
  Compaction(TxnManager& manager, PageIo& copy) : cipher_(manager.cipher()), source_(manager), copy_(copy) {}

  void run();

 private:
  // Copies what the cells of a leaf refer to, and renews the references.
  using CopyReferences = void (Compaction::*)(Page& leaf);

  // These give the new number of the root or of the first page.
  PageId copy_tree(PageId root, CopyReferences copy_references, size_t depth = 1);
  PageId copy_chain(OverflowRef value);

  void copy_values(Page& leaf);
  void copy_tables(Page& directory_leaf);

  void write(Page& page, const MerkleHash& hash);
  MerkleHash take_hash(PageId id);

  const PageCipher& cipher_;
  CopySource source_;
  PageIo& copy_;
  PageId next_id_ = 0;

  // Of the pages that were written while the one that leads to them waits.
  tsl::robin_map<PageId, MerkleHash, NumberHash> hashes_;
};

void Compaction::run() {
  CommitSlot slot = source_.slot();
  slot.root = copy_tree(slot.root, &Compaction::copy_values);
  slot.merkle_root = take_hash(slot.root);
  slot.merkle_scheme = MerkleScheme::Blake3;
  if (slot.catalog_root != kNoPage) {
    slot.catalog_root = copy_tree(slot.catalog_root, &Compaction::copy_tables);
    take_hash(slot.catalog_root);
  }
  slot.named_tables.clear();  // the directory is up to date
  for (NamedTableEntry table : source_.nameless_tables()) {
    table.root = copy_tree(table.root, &Compaction::copy_values);
    take_hash(table.root);
    table.stale = true;
    slot.named_tables.push_back(table);
  }
  slot.total_pages = slot.high_water_mark = next_id_;
  slot.pending_free_head = kNoPage;
  source_.finish(copy_, std::move(slot), next_id_);
}

PageId Compaction::copy_tree(PageId root, CopyReferences copy_references, size_t depth) {
  if (depth > kMaxTreeDepth) throw StorageError(StorageError::DatabaseCorrupted);
  PagePtr pointer = source_.take(root);
  Page& page = page_make_mut(pointer);
  page.set_page_id(next_id_++);
  const merkle::StoredHash hash_below = [this](PageId id) { return take_hash(id); };
  switch (page.page_type()) {
    case PageType::Branch:
      for (size_t child = 0; child <= page.num_cells(); ++child) {
        const PageId old = branch_node::child_at(page, child);
        branch_node::set_child(page, child, copy_tree(old, copy_references, depth + 1));
      }
      write(page, merkle::branch_hash(page, hash_below));
      break;
    case PageType::Leaf:
      (this->*copy_references)(page);
      write(page, merkle::leaf_hash(page, hash_below));
      break;
    default:
      throw_invalid_page_type(page);
  }
  return page.page_id();
}

void Compaction::copy_values(Page& leaf) {
  for (size_t slot = 0; slot < leaf.num_cells(); ++slot) {
    const LeafCell cell = leaf_node::cell_at(leaf, slot);
    if (cell.type != ValueType::Overflow) continue;
    const OverflowRef value = OverflowRef::decode(cell.value);
    const auto reference = OverflowRef{copy_chain(value), value.length}.encode();
    leaf_node::overwrite_value_at(leaf, slot, cell.type, {reference.data(), reference.size()});
  }
}

void Compaction::copy_tables(Page& directory_leaf) {
  for (size_t slot = 0; slot < directory_leaf.num_cells(); ++slot) {
    const LeafCell cell = leaf_node::cell_at(directory_leaf, slot);
    if (cell.type == ValueType::Tombstone) continue;
    const TreeInfo table = source_.find_table(cell.key);
    const PageId root = copy_tree(table.root, &Compaction::copy_values);
    take_hash(root);
    const TableRecord record{root, table.entries, table.depth};
    leaf_node::overwrite_value_at(directory_leaf, slot, cell.type, record.encode());
  }
}

PageId Compaction::copy_chain(OverflowRef value) {
  const PageId first_id = next_id_;
  PagePtr first;  // is written when the digest is known
  const auto copy_page = [&](PageId id) {
    PagePtr page = source_.take(id);
    PagePtr copy = page->copy();
    Page& changed = page_make_mut(copy);
    changed.set_page_id(next_id_++);
    if (page->right_child() != 0) changed.set_right_child(next_id_);
    if (!first)
      first = std::move(copy);
    else
      write(changed, {});
    return page;
  };
  StrictChain chain(value, copy_page);
  const MerkleHash digest = follow_overflow_chain(value, MerkleScheme::None, chain);
  write(page_make_mut(first), digest);
  return first_id;
}

void Compaction::write(Page& page, const MerkleHash& hash) {
  page.wipe_free_space();
  page.set_merkle_hash(hash);
  page.update_checksum();
  std::array<char, kSealedPageSize> sealed;
  cipher_.encrypt_page(page.page_id(), page.body(), sealed);
  copy_.write_at(page_offset(page.page_id()), {sealed.data(), sealed.size()});
  if (hash != MerkleHash{}) hashes_[page.page_id()] = hash;
}

MerkleHash Compaction::take_hash(PageId id) {
  const auto known = hashes_.find(id);
  VORLANE_CHECK(known != hashes_.end(), "a page was not copied before the one that leads to it");
  const MerkleHash hash = known->second;
  hashes_.erase(known);
  return hash;
}

}  // namespace

void compact_to(TxnManager& manager, PageIo& copy) { Compaction(manager, copy).run(); }

}  // namespace vorlane
