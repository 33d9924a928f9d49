#pragma once

#include <algorithm>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "sql/planner/key_range.h"
#include "txn/tree/cursor.h"

namespace vorlane {

// Goes through the entries of a tree whose keys lie in some ranges, which ascend and do not overlap.
class RangeCursor {
 public:
  RangeCursor(Txn& txn, PageId root, std::vector<KeyRange> ranges,
              ScanDirection direction = ScanDirection::Forward)
      : cursor_(txn, root), ranges_(std::move(ranges)), backward_(direction == ScanDirection::Backward) {
    if (backward_) std::ranges::reverse(ranges_);
  }

  // Moves to the next entry in its direction, first of all to the first one.
  bool next() {
    if (inside_ && enter(backward_ ? cursor_.previous() : cursor_.next())) return true;
    while (range_ < ranges_.size())
      if (enter(seek(ranges_[range_]))) return true;
    return false;
  }

  // Both are good until the cursor moves.
  std::string_view key() const noexcept { return cursor_.key(); }
  std::string_view value(const IsEnough& is_enough = nullptr) { return cursor_.value(is_enough); }

  // Goes on over the entries that follow in the same leaf and range, as Cursor does. Backward there are none.
  size_t take_following(std::span<LeafCell> cells) {
    return backward_ ? 0 : cursor_.take_following(cells, ranges_[range_].end);
  }

  // What lies behind the entry on which it stands, going forward. Else nothing.
  std::vector<KeyRange> rest() const {
    if (backward_ || !inside_) return {};
    std::vector<KeyRange> rest(ranges_.begin() + static_cast<ptrdiff_t>(range_), ranges_.end());
    rest.front().begin = std::string(key()) + '\0';
    return rest;
  }

  Cursor& cursor() noexcept { return cursor_; }

 private:
  bool seek(const KeyRange& range) {
    if (!backward_) return cursor_.seek_onward(range.begin);
    return range.end.empty() ? cursor_.seek_last() : cursor_.seek_before(range.end);
  }

  // Whether the cursor, if it found an entry, is still in its range. If not, the range is done.
  bool enter(bool found) noexcept {
    inside_ = found && (backward_ ? key() >= ranges_[range_].begin : ranges_[range_].reaches(key()));
    range_ += !inside_;
    return inside_;
  }

  Cursor cursor_;
  std::vector<KeyRange> ranges_;  // in the order in which they are read
  const bool backward_;
  size_t range_ = 0;
  bool inside_ = false;
};

}  // namespace vorlane
