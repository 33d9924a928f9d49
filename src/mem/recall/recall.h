#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "mem/atoms/atom_hit.h"
#include "mem/search/recall_query.h"

namespace vorlane {

class DatabaseCore;
class MemoryEngine;
struct Region;

// The `k` most relevant atoms, the best first, and behind them those that the expansion reaches. The engine's
// reranker has its say when there is a text. The hits count as accessed, and are charged to the budget of the
// output.
std::vector<AtomHit> recall(MemoryEngine& engine, std::string_view region, const RecallQuery& query);

// Picks among those hits one after the other, each near the query and far from the earlier ones. The query's
// `k` is how many it picks among, at most 4,096. Only for cosine regions, and without expansion.
std::vector<AtomHit> recall_mmr(MemoryEngine& engine, std::string_view region, const RecallQuery& query,
                                const MmrOptions& mmr);

// Fails as recall_mmr() would for these numbers or for the region. It embeds nothing and reads no atom.
void preflight_mmr(MemoryEngine& engine, std::string_view region, uint64_t fetch_k, const MmrOptions& mmr);

// A recall for the engine's own use: no reranker is asked, no access counted, no output charged. The caller
// is in no frame.
std::vector<AtomHit> recall_core(DatabaseCore& database, const Region& region, const RecallQuery& query);

}  // namespace vorlane
