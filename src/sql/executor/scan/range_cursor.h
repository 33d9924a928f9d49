#pragma once

#include <string_view>
#include <utility>
#include <vector>

#include "sql/planner/key_range.h"
#include "txn/tree/cursor.h"

namespace vorlane {

// Goes through the entries of a tree whose keys lie in some ranges, which ascend and do not overlap.
class RangeCursor {
 public:
  RangeCursor(Txn& txn, PageId root, std::vector<KeyRange> ranges)
      : cursor_(txn, root), ranges_(std::move(ranges)) {}

  // Moves to the next entry, first of all to the first one.
  bool next() {
    if (inside_ && enter(cursor_.next())) return true;
    while (range_ < ranges_.size())
      if (enter(cursor_.seek(ranges_[range_].begin))) return true;
    return false;
  }

  // Both are good until the cursor moves.
  std::string_view key() const noexcept { return cursor_.key(); }
  std::string_view value() { return cursor_.value(); }

 private:
  // Whether the cursor, if it found an entry, is still in its range. If not, the range is done.
  bool enter(bool found) noexcept {
    inside_ = found && ranges_[range_].reaches(cursor_.key());
    range_ += !inside_;
    return inside_;
  }

  Cursor cursor_;
  const std::vector<KeyRange> ranges_;
  size_t range_ = 0;
  bool inside_ = false;
};

}  // namespace vorlane
