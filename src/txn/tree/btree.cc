#include "txn/tree/btree.h"

#include <algorithm>
#include <limits>
#include <string>
#include <utility>

#include "base/eager.h"
#include "base/storage_error.h"
#include "page/branch_node.h"
#include "page/search_key.h"
#include "txn/tree/find_leaf.h"

namespace vorlane {
namespace {

// Else a page takes what it has room for.
constexpr size_t kMostCellsInLeaf = unless_eager(SIZE_MAX, 8);

}  // namespace

bool BTree::find(std::string_view key) {
  const Page* const leaf = tree_.path.empty() ? nullptr : &pages_.page(place().page);
  if (leaf == nullptr || leaf->num_cells() == 0) return find_in(descend(key), key);
  const SearchKey wanted(key);
  const auto order_at = [&](size_t slot) { return wanted.compare(leaf_node::cell_at(*leaf, slot).key); };
  const auto stop_at = [&](size_t slot, bool is_found) {
    place().slot = slot;
    return is_found;
  };

  // Who has looked for a key writes it next, and then goes on to the following one.
  const size_t last = leaf->num_cells() - 1;
  const size_t slot = std::min(place().slot, last);
  const int order = order_at(slot);
  if (order == 0) return stop_at(slot, true);
  if (order < 0) {
    if (slot > 0 && order_at(slot - 1) > 0) return stop_at(slot, false);
    return find_in(order_at(0) >= 0 ? *leaf : descend(key), key);
  }
  if (slot == last || order_at(last) > 0)  // ascending keys need no search at all
    return tree_.path_is_last ? stop_at(last + 1, false) : find_in(descend(key), key);
  const int next_order = order_at(slot + 1);
  return next_order <= 0 ? stop_at(slot + 1, next_order == 0) : find_in(*leaf, key);
}

bool BTree::find_in(const Page& leaf, std::string_view key) {
  const auto [slot, found] = leaf_node::search(leaf, key);
  place().slot = slot;
  return found;
}

const Page& BTree::descend(std::string_view key) {
  std::vector<PathFrame> path = std::exchange(tree_.path, {});  // stays empty if a page cannot be read
  path.clear();
  bool is_last = true;
  const Page& leaf = find_leaf(pages_, tree_.root, key, [&](const Page& branch, size_t child) {
    path.push_back({branch.page_id(), child});
    is_last &= child == branch.num_cells();
  });
  path.push_back({leaf.page_id(), 0});
  tree_.path = std::move(path);
  tree_.path_is_last = is_last;
  return leaf;
}

void BTree::insert(const LeafCell& cell) {
  if (tree_.entry_count == std::numeric_limits<uint64_t>::max())
    throw StorageError(StorageError::DatabaseCorrupted);
  Page& leaf = writable(leaf_level());
  if (leaf.num_cells() >= kMostCellsInLeaf || !leaf_node::insert_at(leaf, place().slot, cell))
    split_leaf(leaf, cell);
  ++tree_.entry_count;
}

void BTree::replace(const LeafCell& cell) {
  Page& leaf = writable(leaf_level());
  if (!leaf_node::replace_at(leaf, place().slot, cell)) split_leaf(leaf, cell);
}

void BTree::remove() {
  if (tree_.entry_count == 0) throw StorageError(StorageError::DatabaseCorrupted);
  --tree_.entry_count;
  if (leaf_level() == 0 || pages_.page(place().page).num_cells() > 1) {
    writable(leaf_level()).remove_cell(place().slot);
    return;
  }
  pages_.free(place().page);
  remove_child(leaf_level() - 1);
  tree_.path.clear();
}

void BTree::remove_without_trace() {
  if (place().slot > 0) return remove();  // only the first key of a leaf can be a separator
  const std::string key(cell().key);
  remove();
  replace_separator(key);
}

void BTree::replace_separator(std::string_view removed) {
  const Page& leaf = descend(removed);
  for (size_t level = 0; level < leaf_level(); ++level) {
    const auto [id, slot] = tree_.path[level];
    if (slot == 0 || branch_node::cell_at(pages_.page(id), slot - 1).key != removed) continue;

    // The new key may be longer, so the right child leaves the branch and comes back as if after a split.
    const std::string successor(leaf_node::cell_at(leaf, 0).key);
    Page& branch = writable(level);
    const PageId left = branch_node::child_at(branch, slot - 1);
    branch.remove_cell(slot - 1);
    branch_node::set_child(branch, slot - 1, left);
    tree_.path[level].slot = slot - 1;
    const PageId right = std::exchange(tree_.path[level + 1].page, left);
    add_sibling(level + 1, successor, right);
    break;
  }
  tree_.path.clear();
}

Page& BTree::writable(size_t level) {
  PathFrame& frame = tree_.path[level];
  Page& page = pages_.cow_page_for_write(frame.page);
  if (page.page_id() != frame.page) {
    frame.page = page.page_id();
    lead_to(level, frame.page);
  }
  return page;
}

void BTree::lead_to(size_t level, PageId id) {
  if (level == 0)
    tree_.root = id;
  else
    branch_node::set_child(writable(level - 1), tree_.path[level - 1].slot, id);
}

void BTree::remove_child(size_t level) {
  const auto [id, slot] = tree_.path[level];
  const Page& branch = pages_.page(id);
  const size_t last = branch.num_cells();
  VORLANE_CHECK(last > 0, "a branch has two children or more");

  if (last == 1) {  // the other child takes the place of the branch
    const PageId other = branch_node::child_at(branch, 1 - slot);
    pages_.free(id);
    lead_to(level, other);
    if (level == 0) tree_.depth = std::max(tree_.depth - 1, 1);
    return;
  }
  Page& page = writable(level);
  if (slot == last) page.set_right_child(branch_node::child_at(page, last - 1));
  page.remove_cell(std::min(slot, last - 1));
}

}  // namespace vorlane
