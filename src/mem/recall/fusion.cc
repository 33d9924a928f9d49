#include "mem/recall/fusion.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "base/sort.h"
#include "mem/error.h"

namespace vorlane {
namespace {

// The lowest and the highest value of one signal.
class Range {
 public:
  void add(float value) noexcept {
    low_ = std::min(low_, value);
    high_ = std::max(high_, value);
  }

  // From 0 to 1. Where all values are equal, both are 0.
  float share_below(float value) const noexcept { return share(value, low_); }
  float share_above(float value) const noexcept { return share(high_, value); }

 private:
  float share(float upper, float lower) const noexcept {
    const float width = std::max(high_ - low_, std::numeric_limits<float>::epsilon());
    if (std::isfinite(width)) return (upper - lower) / width;
    return static_cast<float>((double{upper} - lower) / (double{high_} - low_));
  }

  float low_ = std::numeric_limits<float>::max();
  float high_ = std::numeric_limits<float>::lowest();
};

}  // namespace

void check_fusion_weights(const FusionWeights& weights) {
  const std::pair<const char*, float> named[] = {{"semantic", weights.semantic},
                                                 {"keyword", weights.keyword},
                                                 {"recency", weights.recency},
                                                 {"importance", weights.importance}};
  float lowest = 0, highest = 0;
  for (const auto& [name, weight] : named) {
    if (!std::isfinite(weight)) throw invalid("recall fusion weight '{}' must be finite", name);
    (weight < 0 ? lowest : highest) += weight;
  }
  if (!std::isfinite(lowest) || !std::isfinite(highest))
    throw invalid("recall fusion weights exceed the finite score range");
}

float recency(int64_t created_at, int64_t as_of_micros) noexcept {
  constexpr float kMicrosPerSecond = 1'000'000, kSecondsPerDay = 86'400, kLn2 = 0.6931472F,
                  kHalfLifeDays = 30;
  if (created_at >= as_of_micros) return 1;
  int64_t age;
  if (__builtin_sub_overflow(as_of_micros, created_at, &age)) age = INT64_MAX;
  return std::exp(static_cast<float>(age) / kMicrosPerSecond / kSecondsPerDay * -kLn2 / kHalfLifeDays);
}

std::vector<float> fuse_scores(std::span<const RecallCandidate> candidates, const FusionWeights& weights,
                               int64_t as_of_micros) {
  Range distances, importances;
  float best_keywords = 0;
  for (const RecallCandidate& candidate : candidates) {
    if (candidate.distance) distances.add(*candidate.distance);
    importances.add(candidate.importance);
    best_keywords = std::max(best_keywords, candidate.keyword_score);
  }

  std::vector<float> scores;
  scores.reserve(candidates.size());
  for (const RecallCandidate& candidate : candidates) {
    const float semantic = candidate.distance ? distances.share_above(*candidate.distance) : 0;
    const float keyword = best_keywords > 0 ? candidate.keyword_score / best_keywords : 0;
    scores.push_back(semantic * weights.semantic + keyword * weights.keyword +
                     recency(candidate.created_at, as_of_micros) * weights.recency +
                     importances.share_below(candidate.importance) * weights.importance);
  }
  return scores;
}

std::vector<AtomHit> fuse_and_order(std::span<const RecallCandidate> candidates, const FusionWeights& weights,
                                    int64_t as_of_micros, uint64_t k) {
  const std::vector<float> scores = fuse_scores(candidates, weights, as_of_micros);
  const auto among_equals = [&](const RecallCandidate& candidate) {
    return std::pair(weights.semantic > 0 && !candidate.distance, candidate.id);
  };
  const auto is_better = [&](uint32_t a, uint32_t b) {
    if (scores[a] != scores[b]) return scores[a] > scores[b];
    return among_equals(candidates[a]) < among_equals(candidates[b]);
  };
  const auto order = sorted_order(scores.size(), is_better, nullptr);
  std::vector<AtomHit> hits;
  for (const uint32_t position : std::span(order).first(std::min(k, order.size())))
    hits.push_back(ranked_hit(candidates[position], scores[position]));
  return hits;
}

std::vector<uint32_t> rank_positions(std::span<const float> scores) {
  const auto is_higher = [&](uint32_t a, uint32_t b) { return scores[a] > scores[b]; };
  std::vector<uint32_t> ranks(scores.size());
  uint32_t rank = 0;
  for (const uint32_t position : sorted_order(scores.size(), is_higher, nullptr)) ranks[position] = rank++;
  return ranks;
}

}  // namespace vorlane
