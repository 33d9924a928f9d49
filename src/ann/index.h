#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "ann/filter.h"
#include "ann/metric.h"
#include "ann/rows.h"
#include "base/cancel.h"

namespace vorlane {

struct FennoxParams;
struct Points;
struct SearchGraph;

struct AnnSearch {
  uint64_t k = 0;              // how many neighbours
  std::optional<uint64_t> ef;  // how many candidates a walk through the graph keeps; else 4 k, at least 128
  AttrFilter filter;
  std::span<const int64_t> hidden;  // ascending: rows that are to be in no answer
  const CancelFlag* cancel = nullptr;
};

struct Neighbour {
  int64_t row;
  float distance;  // Euclidean, the negated inner product, or 1 - cos, which is 1 for a zero vector

  bool operator==(const Neighbour&) const = default;
};

// The vectors of a fixed set of rows and, once somebody has built it, the graph that leads through them. Any
// thread may search it, since nothing but wipe() changes it. Without a graph a search looks at every vector.
class AnnIndex {
 public:
  // Fails with `AnnBuildError` when there is no row, an id comes twice, or a value is not finite or too
  // large.
  static std::shared_ptr<AnnIndex> make(AnnRows rows, Metric metric, const CancelFlag* cancel);
  static std::shared_ptr<AnnIndex> make(AnnRows rows, const FennoxParams& params, const CancelFlag* cancel);

  AnnIndex(std::shared_ptr<Points> points, std::shared_ptr<const SearchGraph> graph) noexcept
      : points_(std::move(points)), graph_(std::move(graph)) {}

  // The same vectors, which both share, with a graph, where one is wanted: for more than 20,000 points, and
  // never under Inner.
  std::shared_ptr<AnnIndex> with_graph(const CancelFlag* cancel) const;

  // Whether this search walks through the graph, once there is one.
  bool would_use_graph(const AnnSearch& how) const;

  // The nearest first; of those at one distance, the one with the lower attribute codes, then with the lower
  // id as an unsigned number. Fails with `FennoxError` for a query or a filter that does not fit the index.
  std::vector<Neighbour> search(std::span<const float> query, const AnnSearch& how) const;

  // Ends these rows in place: their vectors become zeros, and they leave every answer. The graph goes, since
  // it tells where they were; who has made another index with `with_graph` wipes that as well. Unknown rows
  // are passed over. The caller sees to it that nobody else uses the vectors meanwhile.
  void wipe(std::span<const int64_t> rows);

  // The vector of a row, under Cosine scaled to length 1. Empty when the row is unknown or wiped.
  std::span<const float> vector_of(int64_t row) const;

  // Adds all rows that are neither wiped nor `hidden`, which ascends, to those for another index.
  void copy_rows_to(AnnRows& rows, std::span<const int64_t> hidden) const;

  Metric metric() const noexcept;
  uint16_t dim() const noexcept;
  size_t size() const noexcept;  // wiped rows count
  size_t memory_size() const noexcept;

  const Points& points() const noexcept { return *points_; }
  const SearchGraph* graph() const noexcept { return graph_.get(); }  // null when there is none

 private:
  friend class GraphBuild;

  std::shared_ptr<Points> points_;
  std::shared_ptr<const SearchGraph> graph_;
};

}  // namespace vorlane
