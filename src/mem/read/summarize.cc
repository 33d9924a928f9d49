#include "mem/read/summarize.h"

#include <algorithm>
#include <iterator>
#include <map>

#include "base/clock.h"
#include "mem/atoms/atom_pages.h"
#include "mem/engine.h"
#include "mem/error.h"
#include "mem/opened/opened_region.h"
#include "mem/region/region_read.h"

namespace vorlane {
namespace {

// Adds atoms up under the smallest kinds: one more than the page holds, which tells that others follow. A
// kind that has made room never comes back, so those that stay have seen all their atoms.
class Digest {
 public:
  explicit Digest(const SummaryRequest& request) : request_(request) {}

  void add(const AtomFacts& atom) {
    if (atom.created_at <= request_.since_micros) return;
    ++total_;
    if (request_.after_kind && atom.kind <= *request_.after_kind) return;
    if (kinds_.size() > request_.limit && atom.kind > kinds_.rbegin()->first) return;

    Sums& sums = kinds_[atom.kind];
    ++sums.count;
    sums.earliest = std::min(sums.earliest, atom.created_at);
    sums.latest = std::max(sums.latest, atom.created_at);
    sums.importance += atom.importance;
    sums.confidence += atom.confidence;
    if (kinds_.size() > request_.limit + 1) kinds_.erase(std::prev(kinds_.end()));
  }

  SummaryPage page() const {
    SummaryPage page{.kinds = {}, .next_after_kind = {}, .total = total_};
    for (const auto& [kind, sums] : kinds_) {
      if (page.kinds.size() == request_.limit)
        page.next_after_kind = page.kinds.back().kind;
      else
        page.kinds.push_back({kind, sums.count, sums.earliest, sums.latest, sums.mean(sums.importance),
                              sums.mean(sums.confidence)});
    }
    return page;
  }

 private:
  struct Sums {
    uint64_t count = 0;
    int64_t earliest = INT64_MAX;
    int64_t latest = INT64_MIN;
    double importance = 0;
    double confidence = 0;

    float mean(double sum) const { return static_cast<float>(sum / static_cast<double>(count)); }
  };

  const SummaryRequest& request_;
  std::map<Text, Sums> kinds_;
  uint64_t total_ = 0;
};

SummaryPage summarize_atoms(const RegionRead& read, const SummaryRequest& request) {
  Digest digest(request);
  const int64_t now = wall_clock_micros();
  if (const auto opened = OpenedRegion::find(read)) {
    for (const OpenedAtoms::Ref atom : opened->live_atoms(now))
      if (atom.created_at() >= request.since_micros) digest.add(atom.facts());
  } else {
    for_each_atom(read, {.unexpired_at = now, .created_from = request.since_micros}, AtomDetail::Facts,
                  [&](const StoredAtom& atom) { digest.add(atom.facts()); });
  }
  return digest.page();
}

}  // namespace

SummaryPage summarize(MemoryEngine& engine, std::string_view region, const SummaryRequest& request) {
  if (request.limit == 0 || request.limit > kMaxSummaryKinds)
    throw invalid("summary limit must be in 1..={}, got {}", kMaxSummaryKinds, request.limit);
  return with_mem_errors([&] {
    SummaryPage page = read_region(engine.database(), *resolve_region(engine, region),
                                   [&](const RegionRead& read) { return summarize_atoms(read, request); });
    for (const KindSummary& summary : page.kinds) charge_read_budget(ReadLimit::Output, summary.kind.size());
    if (page.next_after_kind) charge_read_budget(ReadLimit::Output, page.next_after_kind->size());
    return page;
  });
}

}  // namespace vorlane
