#pragma once

#include <cstddef>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "txn/tree/cursor.h"

namespace vorlane {

// Calls `read` for so many pieces, on any thread, each with a transaction that no other one uses.
void read_pieces(Txn& txn, size_t count, const std::function<void(size_t piece, Txn& txn)>& read);

// A whole tree, cut into ranges of keys that all cores can read at once. The transaction outlives it.
class TreePieces {
 public:
  // Goes through the entries of one piece.
  class Entries {
   public:
    Entries(Txn& txn, PageId root, std::string_view begin, std::string_view end)
        : cursor_(txn, root), begin_(begin), end_(end) {}

    // Moves to the next entry, first of all to the first one.
    bool next() {
      const bool found = std::exchange(has_begun_, true) ? cursor_.next() : cursor_.seek(begin_);
      return found && (end_.empty() || key() < end_);
    }

    // Both are good until the next move.
    std::string_view key() const noexcept { return cursor_.key(); }
    std::string_view row(const IsEnough& is_enough = nullptr) { return cursor_.value(is_enough); }

   private:
    Cursor cursor_;
    const std::string_view begin_;
    const std::string_view end_;  // empty: there is none
    bool has_begun_ = false;
  };

  // A small tree is one piece. So is any under a read budget: what that allows must not depend on how many
  // values the threads happen to hold at one moment.
  TreePieces(Txn& txn, const TreeInfo& tree);

  // Calls `visit` for each piece, on any thread. They are numbered in the order of their keys.
  void read(const std::function<void(size_t piece, Entries& entries)>& visit) const;

 private:
  Txn& txn_;
  const PageId root_;
  std::vector<std::string> borders_;  // the first and the last one are empty
};

// The same for the entries of a tree that have given keys. These outlive it, too.
class KeyPieces {
 public:
  // Goes through the keys of one piece, past those that the tree lacks.
  class Entries {
   public:
    Entries(Txn& txn, PageId root, std::span<const std::string> keys, size_t begin, size_t end)
        : cursor_(txn, root), keys_(keys), next_(begin), end_(end) {}

    bool next() {
      while (next_ < end_) {
        const std::string& wanted = keys_[next_++];
        if (cursor_.seek(wanted) && key() == wanted) return true;
      }
      return false;
    }

    size_t position() const noexcept { return next_ - 1; }  // among all keys
    std::string_view key() const noexcept { return cursor_.key(); }
    std::string_view row(const IsEnough& is_enough = nullptr) { return cursor_.value(is_enough); }

   private:
    Cursor cursor_;
    const std::span<const std::string> keys_;
    size_t next_;
    const size_t end_;
  };

  KeyPieces(Txn& txn, const TreeInfo& tree, std::span<const std::string> keys) noexcept
      : txn_(txn), root_(tree.root), keys_(keys) {}

  void read(const std::function<void(size_t piece, Entries& entries)>& visit) const;

 private:
  Txn& txn_;
  const PageId root_;
  const std::span<const std::string> keys_;
};

}  // namespace vorlane
