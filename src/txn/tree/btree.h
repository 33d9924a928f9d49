#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "base/ids.h"
#include "page/leaf_node.h"
#include "txn/write_pages.h"

namespace vorlane {

// One step on the way from a root to an entry: a page, and the child or the cell that is taken in it.
struct PathFrame {
  PageId page;
  size_t slot;
};

// A tree of the write transaction.
struct TableState {
  PageId root = kNoPage;
  uint16_t depth = 1;  // no leaf lies deeper
  uint64_t entry_count = 0;

  // The way to where a key was looked for last: neighbouring keys are found from here. Empty when it is not
  // known.
  std::vector<PathFrame> path;
  bool path_is_last = false;  // it leads to the last leaf
};

// Changes one tree: find() goes to the place of a key, and the others work there. What is put in must not lie
// in the tree itself. A failure may leave a change half made.
//
// Keys ascend from cell to cell and from leaf to leaf. Only a root may be an empty leaf, and every branch has
// a cell. Leaves do not know their neighbours. Pages that lose entries are not merged: they go when they are
// empty.
class BTree {
 public:
  BTree(WritePages& pages, TableState& tree) : pages_(pages), tree_(tree) {}

  // Whether there is an entry with this key.
  bool find(std::string_view key);

  // The entry that was found, as it lies in its page.
  LeafCell cell() const { return leaf_node::cell_at(pages_.page(place().page), place().slot); }

  // For a key that was not found.
  void insert(const LeafCell& cell);
  // For the key that was found.
  void replace(const LeafCell& cell);
  void remove();
  // Also where a branch holds the key as a separator.
  void remove_without_trace();

 private:
  PathFrame& place() const noexcept { return tree_.path.back(); }
  size_t leaf_level() const noexcept { return tree_.path.size() - 1; }

  const Page& descend(std::string_view key);
  bool find_in(const Page& leaf, std::string_view key);

  // The page of the path at this level, for writing. When it gets a new id, what leads to it follows.
  Page& writable(size_t level);
  void lead_to(size_t level, PageId id);

  // For a cell that a full leaf has no room for.
  void split_leaf(Page& leaf, const LeafCell& cell);
  void split_branch(size_t level, std::string_view key, PageId right);
  // Brings a page into the tree behind the one of the path at this level; `key` ends that one's range.
  void add_sibling(size_t level, std::string_view key, PageId right);
  // Takes the child that the path takes out of the branch at this level.
  void remove_child(size_t level);
  // Lets the next key of the tree separate what one that was just removed does, if it does.
  void replace_separator(std::string_view removed);

  WritePages& pages_;
  TableState& tree_;
};

}  // namespace vorlane
