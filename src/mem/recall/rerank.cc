#include "mem/recall/rerank.h"

#include <cmath>
#include <utility>

#include "base/sort.h"
#include "mem/engine.h"
#include "mem/error.h"
#include "mem/recall/fusion.h"

namespace vorlane {
namespace {

std::vector<float> ask_reranker(Reranker& reranker, std::string_view query, std::span<const AtomHit> hits,
                                const std::shared_ptr<CancelFlag>& cancel) {
  std::vector<std::string_view> passages;
  for (const AtomHit& hit : hits) passages.push_back(hit.text);

  poll_cancel(cancel.get());
  std::vector<float> scores = reranker.rerank(query, passages, cancel);
  if (scores.size() != passages.size())
    throw EmbedError::backend(
        fmt::format("reranker returned {} scores for {} passages", scores.size(), passages.size()));
  for (size_t i = 0; i < scores.size(); ++i)
    if (!std::isfinite(scores[i]))
      throw EmbedError::backend(fmt::format("reranker returned a non-finite score for passage {}", i));
  poll_cancel(cancel.get());
  return scores;
}

std::vector<float> fuse_ranks(std::span<const float> first, std::span<const float> second, float rrf_k) {
  std::vector<float> sums(first.size());
  for (const std::vector<uint32_t>& ranks : {rank_positions(first), rank_positions(second)})
    for (size_t i = 0; i < sums.size(); ++i) sums[i] += 1 / (rrf_k + static_cast<float>(ranks[i]));
  return sums;
}

}  // namespace

void validate_rrf_k(const Reranking& reranking) {
  if (reranking.reranker == nullptr || reranking.strategy != Reranking::Rrf) return;
  if (!std::isfinite(reranking.rrf_k) || reranking.rrf_k <= 0)
    throw invalid("reranker RRF constant must be finite and greater than zero");
  if (!std::isfinite(1 / reranking.rrf_k * 2))
    throw invalid("reranker RRF constant exceeds the finite score range for 2 contributing rankings");
}

Shortlist::Shortlist(std::span<const RecallCandidate> all, const FusionWeights& weights,
                     int64_t as_of_micros) {
  const std::vector<float> scores = fuse_scores(all, weights, as_of_micros);
  const std::vector<uint32_t> ranks = rank_positions(scores);
  for (size_t i = 0; i < all.size(); ++i) {
    if (ranks[i] >= kLimit) continue;
    hits.push_back(ranked_hit(all[i], scores[i]));
    fused_scores.push_back(scores[i]);
  }
}

std::vector<AtomHit> rerank_candidates(const Reranking& reranking, std::string_view query,
                                       Shortlist shortlist, uint64_t k,
                                       const std::shared_ptr<CancelFlag>& cancel) {
  std::vector<AtomHit>& hits = shortlist.hits;
  if (hits.empty()) return {};

  std::vector<float> scores = ask_reranker(*reranking.reranker, query, hits, cancel);
  if (reranking.strategy == Reranking::Rrf)
    scores = fuse_ranks(shortlist.fused_scores, scores, reranking.rrf_k);
  const auto is_better = [&](const AtomHit& a, const AtomHit& b) {
    return a.relevance != b.relevance ? a.relevance > b.relevance : a.id < b.id;
  };
  for (size_t i = 0; i < hits.size(); ++i) hits[i].relevance = scores[i];
  stable_sort_by_moving(hits, is_better, nullptr);
  hits.resize(std::min(hits.size(), k));
  return std::move(hits);
}

}  // namespace vorlane
