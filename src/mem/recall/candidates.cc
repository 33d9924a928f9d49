#include "mem/recall/candidates.h"

#include <algorithm>

#include "ann/parameters.h"
#include "base/clock.h"
#include "mem/error.h"
#include "mem/opened/opened_region.h"
#include "mem/read_limits.h"
#include "mem/region/region_read.h"
#include "mem/tables/statements.h"
#include "mem/tables/stored_row.h"

namespace vorlane {
namespace {

// Fusion scales its signals over the whole pool, so these two have a say in every score.
constexpr uint64_t kSmallestPool = 4096;
constexpr uint64_t kPoolPerHit = 4;

// The ends of those supersedes edges that begin at a live atom, in ascending order.
std::vector<int64_t> superseded_atoms(const RegionView& view, const OpenedRegion& atoms, int64_t now,
                                      std::string_view condition = "") {
  const std::vector<Row> edges = view.connection().query_rows(
      fmt::format("SELECT src_id, dst_id FROM memory_edges WHERE kind = 'supersedes'{}", condition));
  std::vector<int64_t> sources, superseded;
  for (const Row& edge : edges) sources.push_back(expect_integer_value(edge[0]));
  const std::vector<int64_t> live = atoms.live_among(sources, now);
  for (size_t i = 0; i < sources.size(); ++i)
    if (std::ranges::binary_search(live, sources[i])) superseded.push_back(expect_integer_value(edges[i][1]));
  std::ranges::sort(superseded);
  return superseded;
}

void drop_superseded(const RegionView& view, const OpenedRegion& atoms, int64_t now,
                     std::vector<RecallCandidate>& candidates) {
  if (candidates.empty()) return;
  const std::vector<int64_t> superseded =
      superseded_atoms(view, atoms, now, fmt::format(" AND dst_id IN ({})", id_list(ids_of(candidates))));
  std::erase_if(candidates, [&](const RecallCandidate& candidate) {
    return std::ranges::binary_search(superseded, candidate.id);
  });
}

// Asks for some more than are wanted. Where too few of them are left, all that are superseded are looked up,
// and hidden from a second search.
std::vector<RecallCandidate> nearest_not_superseded(const RegionView& view, const OpenedRegion& atoms,
                                                    AtomSearch search, uint64_t limit) {
  const uint64_t window = limit + std::min(limit / 8 + 8, UINT64_MAX - limit);
  std::vector<RecallCandidate> candidates = atoms.nearest(search, window);
  const bool is_exhausted = candidates.size() < window;
  drop_superseded(view, atoms, search.now, candidates);
  if (candidates.size() < limit && !is_exhausted) {
    const std::vector<int64_t> superseded = superseded_atoms(view, atoms, search.now);
    search.hidden = superseded;
    return atoms.nearest(search, limit);
  }
  candidates.resize(std::min(candidates.size(), limit));
  return candidates;
}

// Half of what a request may read is left for the steps that follow. The farthest candidates that do not fit
// into the other half are left out.
void charge_candidates(std::vector<RecallCandidate>& candidates) {
  const ReadBudget* budget = ReadLimitScope::current(ReadLimit::Materialize);
  if (budget == nullptr) return;  // then no payload is parsed
  const uint64_t half = budget->remaining() / 2;
  for (size_t i = 0; i < candidates.size(); ++i) {
    if (budget->remaining() < half) return candidates.resize(i);
    charge_read_budget(ReadLimit::Materialize, candidates[i].kind.size() + candidates[i].text.size(),
                       parse_candidate_payload(candidates[i].payload));
  }
}

Candidates find_candidates(const RegionRead& read, const RecallQuery& query, std::span<const float> vector,
                           int64_t now, uint64_t limit) {
  const AtomSearch search{query, vector, now, read.cancel()};
  Candidates found{OpenedRegion::of(read)};
  found.nearest = query.include_superseded ? found.region->nearest(search, limit)
                                           : nearest_not_superseded(read, *found.region, search, limit);
  charge_candidates(found.nearest);
  read.check_cancelled();
  return found;
}

}  // namespace

Candidates recall_candidates(const RegionRead& read, const RecallQuery& query, std::span<const float> vector,
                             int64_t now) {
  const uint64_t pool = std::max(saturating_product(query.k, kPoolPerHit), kSmallestPool);
  return find_candidates(read, query, vector, now, pool);
}

Candidates similarity_candidates(const RegionRead& read, const RecallQuery& query,
                                 std::span<const float> vector) {
  return find_candidates(read, query, vector, wall_clock_micros(), query.k);
}

}  // namespace vorlane
