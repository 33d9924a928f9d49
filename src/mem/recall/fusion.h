#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "mem/search/candidate.h"
#include "mem/search/recall_query.h"

namespace vorlane {

// Throws `Invalid` unless every score that these weights can give is finite.
void check_fusion_weights(const FusionWeights& weights);

// 1 for an atom that is new at `as_of_micros` or younger, and half as much with every 30 days.
float recency(int64_t created_at, int64_t as_of_micros) noexcept;

// The weighted sum of the signals of each candidate. Distance, keyword score and importance are first scaled
// to lie between 0 and 1 over the whole list, so a score depends on who else is in it.
std::vector<float> fuse_scores(std::span<const RecallCandidate> candidates, const FusionWeights& weights,
                               int64_t as_of_micros);

// The `k` best by these scores. Of equal ones those with a distance come first, if nearness counts for them,
// then the lower id.
std::vector<AtomHit> fuse_and_order(std::span<const RecallCandidate> candidates, const FusionWeights& weights,
                                    int64_t as_of_micros, uint64_t k);

// The place of each score among all, from 0 for the highest; of equal ones the earlier has the lower.
std::vector<uint32_t> rank_positions(std::span<const float> scores);

}  // namespace vorlane
