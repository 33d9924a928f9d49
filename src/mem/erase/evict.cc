#include "mem/erase/evict.h"

#include <algorithm>
#include <cmath>

#include "base/clock.h"
#include "base/sort.h"
#include "mem/access_log.h"
#include "mem/atoms/atom_pages.h"
#include "mem/engine.h"
#include "mem/erase/erase_atoms.h"
#include "mem/error.h"
#include "mem/region/region_view.h"
#include "mem/tables/statements.h"

namespace vorlane {
namespace {

// The comparisons are written so that a NaN fails them.
void check_policy(const EvictionPolicy& policy) {
  if (const auto* stale = std::get_if<EvictStale>(&policy); stale && stale->older_than_micros <= 0)
    throw invalid("stale eviction age must be greater than zero");
  if (const auto* lru = std::get_if<EvictLru>(&policy);
      lru && !(lru->keep_fraction > 0 && lru->keep_fraction <= 1))
    throw invalid("LRU keep fraction must be finite and in (0, 1]");
  if (const auto* low = std::get_if<EvictLowImportance>(&policy);
      low && !(std::isfinite(low->importance_threshold) && low->confidence_threshold >= 0 &&
               low->confidence_threshold <= 1))
    throw invalid("low-importance eviction thresholds must be finite and confidence must be between 0 and 1");
}

// How much an atom was used, in the order of eviction.
struct Use {
  int64_t last_micros;
  uint32_t count;
  int64_t id;

  auto operator<=>(const Use&) const = default;
};

// Gives the ids that each policy selects.
class PolicyQuery {
 public:
  explicit PolicyQuery(const RegionView& view) : view_(view) {}

  std::vector<int64_t> operator()(const EvictStale& policy) const {
    return mutable_ids_where("access_count = 0 AND created_at < $1",
                             {Value::timestamp(wall_clock_micros() - policy.older_than_micros)});
  }

  std::vector<int64_t> operator()(const EvictLru& policy) const {
    std::vector<Use> uses = read_uses();
    // As floats, 10 * 0.8 is 8, but 10 * (1 - 0.8) is less than 2.
    const float kept = std::ceil(static_cast<float>(uses.size()) * policy.keep_fraction);
    stable_sort(uses, std::less(), view_.cancel());
    uses.resize(uses.size() - std::min(uses.size(), static_cast<size_t>(kept)));
    std::vector<int64_t> ids;
    for (const Use& use : uses) ids.push_back(use.id);
    return ids;
  }

  std::vector<int64_t> operator()(EvictExpired) const {
    return mutable_ids_where("expires_at <= $1", {Value::timestamp(wall_clock_micros())});
  }

  std::vector<int64_t> operator()(const EvictLowImportance& policy) const {
    return mutable_ids_where("score < $1 AND confidence < $2", {Value::real(policy.importance_threshold),
                                                                Value::real(policy.confidence_threshold)});
  }

  std::vector<int64_t> operator()(EvictPurgeRegion) const {
    return all_atom_ids(view_.connection(), view_.region().atoms());
  }

  std::vector<int64_t> operator()(const EvictPredicateMatch& policy) const {
    std::vector<int64_t> ids;
    for_each_atom(view_, {.payload_contains = &policy.predicate, .only_mutable = true}, AtomDetail::Facts,
                  [&](const StoredAtom& atom) { ids.push_back(atom.id()); });
    return ids;
  }

 private:
  std::vector<int64_t> mutable_ids_where(std::string_view condition, const Row& parameters) const {
    return query_ids(view_.connection(),
                     fmt::format("SELECT id FROM {} WHERE region_id = {} AND immutable = 0 AND {}",
                                 view_.region().atom_table, view_.region().id, condition),
                     parameters);
  }

  std::vector<Use> read_uses() const {
    const AtomAccesses recalls = AccessLog::of(view_.database()).in(view_.region().id);
    std::vector<Use> uses;
    for_each_atom(view_, {.only_mutable = true, .without_key_too = true}, AtomDetail::Facts,
                  [&](const StoredAtom& atom) {
                    Use use{atom.accessed_at(), static_cast<uint32_t>(atom.access_count()), atom.id()};
                    if (const auto recalled = recalls.find(use.id); recalled != recalls.end()) {
                      use.last_micros = std::max(use.last_micros, recalled->second.last_micros);
                      use.count += recalled->second.count;
                    }
                    uses.push_back(use);
                  });
    return uses;
  }

  const RegionView& view_;
};

}  // namespace

uint64_t evict(MemoryEngine& engine, std::string_view region, const EvictionPolicy& policy) {
  return with_mem_errors([&] {
    check_cancelled(engine.database());
    check_policy(policy);
    const auto choose = [&](const RegionView& view) {
      return Selection{std::visit(PolicyQuery(view), policy)};
    };
    return erase_selected(engine.database(), *resolve_region(engine, region), choose).rows;
  });
}

}  // namespace vorlane
