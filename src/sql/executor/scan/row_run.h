#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "page/leaf_node.h"
#include "sql/value/column_buffer.h"

namespace vorlane {

// Stored rows that follow each other on a path, and what they lie in. It is used again for the next ones.
class RowRun {
 public:
  size_t size() const noexcept { return size_; }
  std::span<LeafCell> cells() noexcept { return {cells_.data(), size_}; }

  void clear() noexcept {
    size_ = 0;
    steps_.clear();
    leaves_.clear();
    copies_.clear();
  }

  // `visited` is what the cursor of the path has stepped over up to this row.
  void add(const LeafCell& cell, uint64_t visited) {
    steps_.push_back({size_, visited});
    room(1).front() = cell;
    ++size_;
  }

  // For rows that each are the entry behind the one before: they are written first, and then added.
  std::span<LeafCell> room(size_t count) {
    if (cells_.size() < size_ + count) cells_.resize(size_ + count);
    return {cells_.data() + size_, count};
  }
  void add_following(size_t count) noexcept { size_ += count; }

  uint64_t visited_up_to(size_t row) const noexcept {
    const Step& step = *(std::ranges::upper_bound(steps_, row, {}, &Step::row) - 1);
    return step.visited + (row - step.row);
  }

  void hold(const PagePtr& leaf) {
    if (leaves_.empty() || leaves_.back().get() != leaf.get()) leaves_.push_back(leaf);
  }
  // For bytes that lie in no page.
  std::string_view keep(std::string_view bytes) { return copies_.keep(bytes); }

 private:
  struct Step {
    size_t row;
    uint64_t visited;
  };

  std::vector<LeafCell> cells_;  // the first size_ count
  size_t size_ = 0;
  std::vector<Step> steps_;
  std::vector<PagePtr> leaves_;
  TextBlocks copies_;
};

}  // namespace vorlane
