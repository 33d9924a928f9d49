#include "ann/parameters.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "ann/error.h"
#include "base/eager.h"

namespace vorlane {

void FennoxParams::validate() const {
  const auto at_least = [](float value, float least) { return std::isfinite(value) && value >= least; };
  const std::pair<bool, const char*> rules[] = {
      {m_local != 0, "m_local must be greater than zero"},
      {beam_width != 0, "beam_width must be greater than zero"},
      {m_random != 2 && m_random % 2 == 0, "m_random must be 0 or an even value of at least 4"},
      {at_least(alpha, 0), "alpha must be finite and nonnegative"},
      {at_least(vamana_alpha, 1), "vamana_alpha must be finite and at least 1"},
      {0 <= sigma_low && sigma_low <= sigma_high && sigma_high <= 1,
       "selectivity thresholds must satisfy 0 <= sigma_low <= sigma_high <= 1"},
      {at_least(beta, 0), "beta must be finite and nonnegative"},
      {at_least(epsilon, 0), "epsilon must be finite and nonnegative"},
      {graph_expansion != 0, "graph_expansion must be greater than zero"},
      {cross_cell_exact_ranking_limit <= 8192, "cross_cell_exact_ranking_limit must be between 0 and 8192"},
  };
  for (const auto& [holds, message] : rules)
    if (!holds) throw FennoxError(FennoxError::InvalidInput, "{}", message);

  const std::pair<const char*, uint64_t> degrees[] = {
      {"m_local", m_local}, {"m_greedy", m_greedy}, {"m_random", m_random}, {"beam_width", beam_width}};
  for (const auto& [name, value] : degrees) {
    if (value > UINT32_MAX)
      throw FennoxError(FennoxError::Overflow, "{}={} exceeds the maximum representable graph parameter {}",
                        name, value, UINT32_MAX);
  }
}

// As measured in CPU time: for what each candidate of a walk costs, a scan passes so many points.
bool FennoxParams::is_walked(size_t points, size_t dim, uint64_t list_size) const noexcept {
  const bool is_linked = sigma_high > sigma_low;  // by walks through the graphs of all cells
  if (scan_only_max_points == 0 || is_linked) return true;
  const size_t points_for_candidate = unless_eager(std::clamp<size_t>(30'000 / dim, 25, 100), 0);
  return points > saturating_product(std::max(list_size, beam_width), points_for_candidate);
}

}  // namespace vorlane
