#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "base/cancel.h"
#include "sql/executor/sort/sort_columns.h"
#include "sql/executor/window/frame.h"

namespace vorlane {

// What a window function reads and writes in one partition: columns of its rows, which are known by their
// positions in the window's order, from 0.
struct WindowPartition {
  std::span<const uint32_t> rows;    // the number of the row at each position
  std::span<const uint8_t> changes;  // for each whether ORDER BY tells it from the one before
  bool has_order;
  std::span<const Column> arguments;
  Collation collation;  // of the first one
  Frame frame;
  std::span<Value> results;  // of all rows of the query,
  int64_t* numbers;          // or these where all are whole numbers
  CancelTicker& ticker;

  size_t size() const noexcept { return rows.size(); }
  Value argument(size_t position, size_t index = 0) const { return arguments[index].at(rows[position]); }
  bool is_null(size_t position) const noexcept { return arguments.front().is_null(rows[position]); }
  void set_result(size_t position, Value value) const noexcept { results[rows[position]] = std::move(value); }
  void set_number(size_t position, size_t number) const noexcept {
    numbers[rows[position]] = static_cast<int64_t>(number);
  }
};

// Neighbouring positions of a partition.
struct Positions {
  size_t begin = 0;
  size_t end = 0;
  bool operator==(const Positions&) const = default;
};

// The peers of one position after the other: those that ORDER BY holds equal to it.
class PeerWalk {
 public:
  explicit PeerWalk(const WindowPartition& partition) : partition_(partition) {}

  // Positions must not go back.
  const Positions& at(size_t position) {
    while (position >= peers_.end) {
      peers_ = {peers_.end, peers_.end + 1};
      while (peers_.end < partition_.size() && partition_.changes[peers_.end] == 0) ++peers_.end;
    }
    return peers_;
  }

 private:
  const WindowPartition& partition_;
  Positions peers_;
};

// The frame of one position after the other. Neither end of it ever moves back.
class FrameWalk {
 public:
  explicit FrameWalk(const WindowPartition& partition) : partition_(partition), peers_(partition) {}

  Positions at(size_t position) {
    const Frame& frame = partition_.frame;
    const Positions current = frame.by_peers ? peers_.at(position) : Positions{position, position + 1};
    const size_t begin = clamp(static_cast<int64_t>(current.begin) + frame.start);
    return {begin, std::max(begin, clamp(static_cast<int64_t>(current.end) + frame.end))};
  }

 private:
  size_t clamp(int64_t position) const noexcept {
    return static_cast<size_t>(std::clamp<int64_t>(position, 0, static_cast<int64_t>(partition_.size())));
  }

  const WindowPartition& partition_;
  PeerWalk peers_;
};

}  // namespace vorlane
