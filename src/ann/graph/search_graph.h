#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "ann/graph/codes.h"
#include "ann/graph/copies.h"
#include "ann/graph/graph.h"
#include "ann/nearest.h"
#include "ann/points.h"

namespace vorlane {

struct Linked;

// All that an index has beyond its points in order not to look at each of them.
struct SearchGraph {
  static constexpr size_t kMostEdgesOfCopy = 2;

  size_t memory_size() const noexcept {
    return codes.codes.size() + copies.memory_size() +
           (graph.offsets.size() + graph.neighbors.size() + medoids.size()) * sizeof(uint32_t);
  }

  // The edges that a walk follows. A copy has two that only make sure that it can be reached. It has more in
  // the graphs of earlier releases, which lead through copies like through all others.
  std::span<const uint32_t> row(uint32_t point) const noexcept {
    const std::span<const uint32_t> row = graph.row(point);
    return row.size() <= kMostEdgesOfCopy && copies.is_copy(point) ? std::span<const uint32_t>() : row;
  }

  // How far some points are from a vector, as walks see it: the squared distances to their codes. Under
  // Cosine they are twice 1 - cos, so a vector of zeros is at 2. It lies at 1, and many would drown the
  // neighbours.
  void measure(const Points& points, std::span<const float> vector, std::span<const uint32_t> others,
               float* distances) const noexcept;
  std::vector<Scored> score(const Points& points, std::span<const float> vector,
                            std::span<const uint32_t> others) const;

  Sq8Codes codes;
  Copies copies;
  Graph graph;
  std::vector<uint32_t> medoids;         // for each cell, where its walks begin
  std::shared_ptr<const Linked> linked;  // null with the default parameters
};

}  // namespace vorlane
