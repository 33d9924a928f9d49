#include "mem/recall/profile.h"

#include "mem/edges/fetch_edges.h"
#include "mem/error.h"
#include "mem/recall/recall.h"
#include "mem/search/candidate.h"

namespace vorlane {

MemoryProfile profile(MemoryEngine& engine, std::string_view region, const RecallQuery& query,
                      uint64_t edge_limit) {
  return with_mem_errors([&] {
    MemoryProfile known{.atoms = recall(engine, region, query)};
    if (edge_limit == UINT64_MAX) throw invalid("profile edge limit out of range");

    const std::vector<int64_t> ids = ids_of(known.atoms);
    known.edges = fetch_edges(engine, region, {.src = ids, .dst = ids, .limit = edge_limit + 1});
    known.edges_truncated = known.edges.size() > edge_limit;
    if (known.edges_truncated) known.edges.pop_back();
    charge_evidence_as_output(known.edges);
    return known;
  });
}

}  // namespace vorlane
