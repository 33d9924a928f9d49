#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace vorlane {

// Directed edges between points, all rows in one array. A row ascends and never leads to its own point.
struct Graph {
  size_t size() const noexcept { return offsets.size() - 1; }

  std::span<const uint32_t> row(size_t point) const noexcept {
    return {neighbors.data() + offsets[point], neighbors.data() + offsets[point + 1]};
  }

  // Gives the next point these edges, which it sorts and of which it drops repeats. Fails with `FennoxError`
  // when there are too many for the offsets.
  void append_row(std::vector<uint32_t>& targets);

  // Fails with `FennoxError` unless stored offsets make rows, and these hold points of the graph.
  void validate() const;

  std::vector<uint32_t> offsets = {0};
  std::vector<uint32_t> neighbors;
};

}  // namespace vorlane
