#include "mem/recall/mmr.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "mem/error.h"

namespace vorlane {
namespace {

constexpr uint64_t kMaxCandidates = 4096;
constexpr uint64_t kMaxVectorBytes = 16 << 20;
constexpr uint64_t kMaxComponents = 64 << 20;

void check_work(uint64_t work, const char* name, uint64_t limit) {
  if (work > limit) throw MemError(MemError::WorkLimitExceeded, name, limit);
}

// Added up in the order of the components, unlike the kernels of the index: which of two nearly equal
// candidates is picked depends on the last bit.
double dot_in_order(std::span<const float> a, std::span<const float> b) noexcept {
  double sum = 0;
  for (size_t i = 0; i < a.size(); ++i) sum += double{a[i]} * b[i];
  return sum;
}

// A vector whose length is known.
struct Direction {
  explicit Direction(std::span<const float> vector) noexcept
      : vector(vector), length(std::sqrt(dot_in_order(vector, vector))) {}

  // 0 where one of the two is zero.
  double cosine_to(const Direction& other) const noexcept {
    const double lengths = length * other.length;
    return lengths == 0 ? 0 : dot_in_order(vector, other.vector) / lengths;
  }

  std::span<const float> vector;
  double length;
};

struct Unpicked {
  size_t position;
  Direction direction;
  double relevance;
  double likeness = std::numeric_limits<double>::lowest();  // to the nearest of those that are picked
};

}  // namespace

void check_mmr_options(const RecallQuery& query, const MmrOptions& mmr) {
  if (!(mmr.lambda_mult >= 0 && mmr.lambda_mult <= 1))
    throw invalid("MMR lambda must be finite and between 0 and 1");
  check_work(query.k, "MMR candidate count", kMaxCandidates);
  if (query.graph_expand) throw invalid("MMR recall does not support graph expansion");
}

void check_mmr_limits(const EmbeddingModel& model, uint64_t fetch_k, const MmrOptions& mmr) {
  if (model.metric != EmbeddingMetric::Cosine) throw invalid("MMR recall currently requires a cosine region");
  check_work(fetch_k * model.dim * sizeof(float), "MMR candidate-vector bytes", kMaxVectorBytes);
  check_work(fetch_k * std::min(fetch_k, mmr.k) * model.dim, "MMR similarity components", kMaxComponents);
}

std::vector<size_t> mmr_select(std::span<const Embedding> vectors, std::span<const float> query,
                               const MmrOptions& mmr, const CancelFlag* cancel) {
  const Direction wanted(query);
  std::vector<Unpicked> rest;
  for (const Embedding& vector : vectors) {
    poll_cancel(cancel);
    const Direction direction(vector);
    rest.push_back({rest.size(), direction, direction.cosine_to(wanted)});
  }

  std::vector<size_t> picks;
  const auto worth = [&, lambda = double{mmr.lambda_mult}](const Unpicked& one) {
    return picks.empty() ? one.relevance : lambda * one.relevance - (1 - lambda) * one.likeness;
  };
  while (picks.size() < mmr.k && !rest.empty()) {
    const auto best = std::ranges::max_element(rest, {}, worth);
    const Direction picked = best->direction;
    picks.push_back(best->position);
    rest.erase(best);
    for (Unpicked& other : rest) {
      poll_cancel(cancel);
      other.likeness = std::max(other.likeness, other.direction.cosine_to(picked));
    }
  }
  return picks;
}

}  // namespace vorlane
