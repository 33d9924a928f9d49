#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "base/cancel.h"
#include "mem/search/candidate.h"
#include "mem/search/recall_query.h"

namespace vorlane {

struct Reranking;

// Throws `Invalid` for a constant with which reciprocal ranks would not be positive and finite.
void validate_rrf_k(const Reranking& reranking);

// The candidates that a reranker gets to see: the best by their fused scores, in the order in which they
// came.
struct Shortlist {
  static constexpr size_t kLimit = 256;

  Shortlist(std::span<const RecallCandidate> all, const FusionWeights& weights, int64_t as_of_micros);

  std::vector<AtomHit> hits;
  std::vector<float> fused_scores;
};

// Asks the reranker once, unless the list is empty, and gives the `k` best; of equal ones the lower id. The
// caller holds no lock.
std::vector<AtomHit> rerank_candidates(const Reranking& reranking, std::string_view query,
                                       Shortlist shortlist, uint64_t k,
                                       const std::shared_ptr<CancelFlag>& cancel);

}  // namespace vorlane
