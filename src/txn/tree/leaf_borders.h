#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "txn/txn.h"

namespace vorlane {

// Where the leaves of a tree meet, within a range of keys, as its branches tell. For those who read it in
// pieces. It refers to the range and to pages of the transaction.
class LeafBorders {
 public:
  // From `begin` on and before `end`; an empty `end` is none.
  LeafBorders(Txn& txn, PageId root, std::string_view begin, std::string_view end);

  // Of the leaves.
  size_t count() const noexcept { return between_.size() + 1; }

  // The borders of so many pieces, at least one, with about equally many leaves and at least one each:
  // `begin`, the first keys of the pieces behind the first, `end`.
  std::vector<std::string> cut(size_t pieces) const;

 private:
  void add_below(Txn& txn, PageId branch, size_t levels);

  const std::string_view begin_, end_;
  std::vector<std::string_view> between_;  // ascending
};

}  // namespace vorlane
