#include <span>
#include <string>

#include "page/branch_node.h"
#include "txn/tree/btree.h"

namespace vorlane {
namespace {

using Cells = std::vector<std::string_view>;

// The cells of a full page with the one that has no room there in its place among them.
Cells cells_with(const Page& page, size_t slot, std::string_view added) {
  Cells cells;
  cells.reserve(page.num_cells() + 1);
  for (size_t i = 0; i < page.num_cells(); ++i) cells.push_back(page.cell_bytes(i));
  cells.insert(cells.begin() + slot, added);
  return cells;
}

// How many cells stay in the left page: half of them, or as near to it as both pages can hold their share.
// `promoted` cells, 0 or 1, lie between the two shares and go to the parent.
size_t split_point(const Cells& cells, size_t promoted) {
  const auto room = [](std::string_view cell) { return cell.size() + Page::kSlotSize; };
  size_t left = 0, right = 0;
  for (const std::string_view cell : cells) right += room(cell);
  if (promoted > 0) right -= room(cells[0]);

  size_t best = 1;
  for (size_t count = 1; count + promoted < cells.size(); ++count) {
    left += room(cells[count - 1]);
    right -= room(cells[count - 1 + promoted]);
    if (left > Page::kEmptyFreeSpace || right > Page::kEmptyFreeSpace) continue;
    best = count;
    if (count >= cells.size() / 2) break;
  }
  return best;
}

}  // namespace

void BTree::split_leaf(Page& leaf, const LeafCell& cell) {
  Page& right = pages_.add(PageType::Leaf);
  if (tree_.path_is_last && place().slot == leaf.num_cells()) {  // ascending keys leave full leaves behind
    VORLANE_CHECK(leaf_node::insert_at(right, 0, cell), "a cell fits into an empty leaf");
  } else {
    const PagePtr old = leaf.copy();
    const std::string added = leaf_node::encode_cell(cell);
    const Cells cells = cells_with(*old, place().slot, added);
    const size_t count = split_point(cells, 0);
    leaf.rebuild_cells(std::span(cells).first(count));
    right.rebuild_cells(std::span(cells).subspan(count));
  }
  add_sibling(leaf_level(), leaf_node::cell_at(right, 0).key, right.page_id());
  tree_.path.clear();
}

void BTree::add_sibling(size_t level, std::string_view key, PageId right) {
  const PageId left = tree_.path[level].page;
  if (level == 0) {
    Page& root = pages_.add(PageType::Branch);
    branch_node::insert_separator(root, 0, left, key, right);
    tree_.root = root.page_id();
    ++tree_.depth;
    return;
  }
  if (!branch_node::insert_separator(writable(level - 1), tree_.path[level - 1].slot, left, key, right))
    split_branch(level - 1, key, right);
}

void BTree::split_branch(size_t level, std::string_view key, PageId right_child) {
  Page& left = writable(level);
  const size_t slot = tree_.path[level].slot;
  const std::string added = branch_node::encode_cell({branch_node::child_at(left, slot), key});
  PagePtr old = left.copy();
  branch_node::set_child(page_make_mut(old), slot, right_child);
  const Cells cells = cells_with(*old, slot, added);
  const size_t count = split_point(cells, 1);
  const BranchCell promoted = branch_node::decode_cell(cells[count]);

  Page& right = pages_.add(PageType::Branch);
  right.rebuild_cells(std::span(cells).subspan(count + 1));
  right.set_right_child(old->right_child());
  left.rebuild_cells(std::span(cells).first(count));
  left.set_right_child(promoted.child);
  add_sibling(level, promoted.key, right.page_id());
}

}  // namespace vorlane
