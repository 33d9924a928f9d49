#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "base/cancel.h"
#include "mem/search/recall_query.h"

namespace vorlane {

// Maximal marginal relevance: a choice among the hits of a query, `fetch_k` at most, that is both relevant
// and varied.

// What can be refused before the region is known, and what only then. Both throw `Invalid` or
// `WorkLimitExceeded`; the second relies on the first.
void check_mmr_options(const RecallQuery& query, const MmrOptions& mmr);
void check_mmr_limits(const EmbeddingModel& model, uint64_t fetch_k, const MmrOptions& mmr);

// The positions of the vectors in the order in which they are picked. The first is the nearest to the query
// by cosine; each further one the best when its likeness to those before counts against it. Of equals the
// earlier wins.
std::vector<size_t> mmr_select(std::span<const Embedding> vectors, std::span<const float> query,
                               const MmrOptions& mmr, const CancelFlag* cancel);

}  // namespace vorlane
