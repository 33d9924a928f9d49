#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/ids.h"
#include "page/leaf_node.h"
#include "txn/txn.h"

namespace vorlane {

// A position in one B-tree, moving in key order or against it. It holds its leaf; the transaction keeps the
// branches above it. A change to the tree invalidates it, though what it stands on can still be read.
//
//   for (bool more = cursor.seek(from); more; more = cursor.next()) use(cursor.key(), cursor.value());
class Cursor {
 public:
  Cursor(Txn& txn, PageId root) : txn_(txn), root_(root) {}
  ~Cursor();
  Cursor(const Cursor&) = delete;
  Cursor& operator=(const Cursor&) = delete;

  // Moves to the first entry whose key is not smaller than `key`. False when there is none.
  bool seek(std::string_view key);

  // The same for a key that is greater than all before the entry on which it stands: it may lie in that leaf.
  bool seek_onward(std::string_view key);

  bool next() {
    ++slot_;
    return stop_at_entry();
  }

  // Move to the last entry, and to the last one whose key is smaller than `key`. False when there is none.
  bool seek_last();
  bool seek_before(std::string_view key);
  bool previous();

  // For those who read many entries at once. Moves on over as many as there are `cells`, or fewer: it stays
  // in its leaf, and before `end` unless that is empty. Gives their number. They are good while the leaf is
  // held.
  size_t take_following(std::span<LeafCell> cells, std::string_view end);
  const PagePtr& leaf() const noexcept { return leaf_; }
  const LeafCell& cell() const noexcept { return cell_; }

  // How many entries it has stepped over. Who has read ahead in vain sets that back.
  uint64_t visited() const noexcept { return visited_; }
  void set_visited(uint64_t entries) noexcept { visited_ = entries; }

  std::string_view key() const noexcept { return cell_.key; }

  // Both texts are good until the cursor moves. Of a long value there may be only the beginning that is
  // enough.
  std::string_view value(const IsEnough& is_enough = nullptr) {
    if (cell_.type != ValueType::Inline) [[unlikely]]
      return overflow_value(is_enough);
    if (txn_.limits.budget != nullptr) txn_.limits.budget->test(cell_.value.size());
    return cell_.value;
  }

 private:
  struct Step {
    const Page* branch;
    size_t child;
  };

  // Goes on from slot_, unless an entry is there.
  bool stop_at_entry() {
    if (charged_ != 0) [[unlikely]]
      release_value();
    do {
      for (; slot_ < num_cells_; ++slot_) {
        ++visited_;
        cell_ = leaf_node::cell_at(*leaf_, slot_);
        if (cell_.type != ValueType::Tombstone) [[likely]]
          return true;
      }
    } while (enter_next_leaf());
    return false;
  }

  void leave();
  void enter(PagePtr leaf, size_t slot);
  void go_to_slot_of(std::string_view key);
  bool enter_next_leaf();
  bool enter_previous_leaf();
  void count_leaf() const;
  void go_behind_last(PagePtr page);
  void step_into(const Page& branch, size_t child);
  PagePtr take_single_child();
  PagePtr take_child();
  std::string_view overflow_value(const IsEnough& is_enough);
  void release_value() noexcept;

  Txn& txn_;
  const PageId root_;

  // From the root to the parent of leaf_. Empty before the first seek and at the end.
  std::vector<Step> path_;
  PagePtr leaf_;
  size_t slot_ = 0;
  size_t num_cells_ = 0;  // of leaf_
  LeafCell cell_;

  // The next children of the last branch in path_, as far as the transaction gave them: the nearest is the
  // last.
  std::vector<PagePtr> ahead_;
  size_t read_ahead_ = 1;  // how many to ask for: the more, the longer the scan runs

  std::string buffer_;    // of a value that lay in a chain,
  uint64_t charged_ = 0;  // whose bytes the budget gets back when the cursor moves
  uint64_t visited_ = 0;
};

}  // namespace vorlane
