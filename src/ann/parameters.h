#pragma once

#include <cstddef>
#include <cstdint>

#include "ann/metric.h"
#include "base/eager.h"

namespace vorlane {

// The numbers by which an index is built and searched. The system only ever chooses the metric, and a stored
// index is refused once one of the others changes.
struct FennoxParams {
  Metric metric = Metric::L2;

  uint64_t m_local = 48;      // the most neighbours that a point chooses in its cell
  uint64_t beam_width = 128;  // how many candidates it looks at for them
  float vamana_alpha = 1;     // the larger, the more long edges the second pass leaves
  uint64_t seed = 0x46454E4E4F58414E;

  // So many points are scanned; with 0, every cell is walked.
  uint64_t scan_only_max_points = unless_eager(20'000, 8);
  // So many are, too, when they are several cells but not all.
  uint64_t filtered_scan_max_points = unless_eager(500'000, 16);
  uint64_t graph_expansion = 3;  // a walk keeps this many times the candidates asked for

  // A filter that passes a smaller share of the points is answered exactly. Where the two differ, the cells
  // are linked.
  float sigma_high = 0.001F;
  float sigma_low = 0.001F;

  // For ann/linked/ alone.
  uint64_t m_greedy = 12;          // chosen edges of a point into other cells
  uint64_t m_random = 4;           // random ones
  uint64_t covering_strength = 2;  // the chosen ones differ in combinations of so many attributes
  float alpha = 1;                 // how much nearness counts against that
  uint64_t cross_cell_exact_ranking_limit = 4096;  // among more cells, the nearest of a sample will do
  float beta = 3;                                  // how many points that fail the filter a walk may cross
  float epsilon = 0.2F;                            // how far beyond its worst candidate it goes on
  uint64_t binary_oversample = 0;                  // above 0, scans begin with codes of one bit a dimension

  // Fails with `FennoxError`.
  void validate() const;

  // Whether a walk through a cell, which keeps `list_size` candidates, is worth more than measuring all of
  // its points. Only such cells get a graph: one that is not walked for a short list is not walked for a long
  // one.
  bool is_walked(size_t points, size_t dim, uint64_t list_size) const noexcept;

  bool is_graph_index(size_t points) const noexcept {
    return metric != Metric::Inner && (scan_only_max_points == 0 || points > scan_only_max_points);
  }
  bool builds_binary_codes() const noexcept { return metric != Metric::Inner && binary_oversample != 0; }
  bool builds_sq8_codes(size_t points) const noexcept {
    return is_graph_index(points) || builds_binary_codes();
  }
  bool uses_global_graph(size_t points, size_t cells) const noexcept {
    return is_graph_index(points) && cells >= 2 && sigma_high > sigma_low && (m_greedy != 0 || m_random != 0);
  }
};

// Sizes of lists come from callers, who may ask for anything.
inline uint64_t saturating_product(uint64_t a, uint64_t b) noexcept {
  uint64_t product;
  return __builtin_mul_overflow(a, b, &product) ? UINT64_MAX : product;
}

}  // namespace vorlane
