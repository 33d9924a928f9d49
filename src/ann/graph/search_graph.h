#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "ann/graph/codes.h"
#include "ann/graph/graph.h"

namespace vorlane {

struct Linked;

// All that an index has beyond its points in order not to look at each of them.
struct SearchGraph {
  size_t memory_size() const noexcept {
    return codes.codes.size() +
           (graph.offsets.size() + graph.neighbors.size() + medoids.size()) * sizeof(uint32_t);
  }

  Sq8Codes codes;
  Graph graph;
  std::vector<uint32_t> medoids;         // for each cell, where its walks begin
  std::shared_ptr<const Linked> linked;  // null with the default parameters
};

}  // namespace vorlane
