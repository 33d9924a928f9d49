#include "mem/read/fetch.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "base/clock.h"
#include "mem/atoms/atom_pages.h"
#include "mem/engine.h"
#include "mem/error.h"
#include "mem/opened/opened_region.h"
#include "mem/region/region_read.h"
#include "mem/region/stored_region.h"
#include "mem/search/payload_filter.h"

namespace vorlane {
namespace {

using OptionalHits = std::vector<std::optional<AtomHit>>;

AtomHit make_hit(const OpenedAtoms::Ref& atom) {
  AtomHit hit{atom.facts(), Text::secret(atom.text()), parse_candidate_payload(atom.payload())};
  charge_read_budget(ReadLimit::Materialize, hit);
  return hit;
}

// The same as query_atoms() for a query with a payload filter.
std::vector<AtomHit> query_opened(const OpenedRegion& opened, const FetchQuery& query,
                                  const CancelFlag* cancel) {
  std::vector<OpenedAtoms::Ref> atoms = opened.live_atoms(wall_clock_micros());
  if (query.newest) std::ranges::reverse(atoms);
  const PayloadFilter filter(query.payload_filter);
  std::vector<AtomHit> hits;
  for (const OpenedAtoms::Ref& atom : atoms) {
    if (hits.size() == query.limit) break;
    if (atom.id() <= query.after_id.value_or(AtomFilter().after_id)) continue;
    if (query.kind && atom.kind() != *query.kind) continue;
    if (atom.created_at() < query.created_from.value_or(INT64_MIN)) continue;
    if (query.created_before && atom.created_at() >= *query.created_before) continue;
    if (filter.passes(atom.payload(), cancel)) hits.push_back(make_hit(atom));
  }
  if (query.newest) std::ranges::reverse(hits);
  return hits;
}

std::vector<AtomHit> fetch_from(DatabaseCore& database, const Region& region, const FetchQuery& query) {
  if (query.limit == 0) return {};
  return read_region(database, region, [&](const RegionRead& read) {
    // The payloads of a plaintext region have an index.
    if (region.encrypted() && query.payload_filter)
      if (const auto opened = OpenedRegion::find(read)) return query_opened(*opened, query, read.cancel());
    return query_atoms(read, query);
  });
}

std::vector<AtomHit> charged_as_output(std::vector<AtomHit> hits) {
  for (const AtomHit& hit : hits) charge_read_budget(ReadLimit::Output, hit);
  return hits;
}

void check_unique_ids(std::span<const int64_t> ids) {
  std::unordered_set<int64_t> seen;
  for (const int64_t id : ids)
    if (!seen.insert(id).second) throw invalid("atom ids must be unique; duplicate id {}", id);
}

OptionalHits hits_in_order(const RegionView& view, std::span<const int64_t> ids) {
  const int64_t now = wall_clock_micros();
  OptionalHits hits;
  for_each_id_chunk(ids, [&](std::span<const int64_t> chunk) {
    std::vector<StoredAtom> atoms = read_atoms(view, chunk, AtomDetail::Content, now);
    for (const int64_t id : chunk) {
      const auto atom = std::ranges::lower_bound(atoms, id, {}, &StoredAtom::id);
      hits.push_back(atom != atoms.end() && atom->id() == id ? std::optional(atom->hit()) : std::nullopt);
    }
  });
  return hits;
}

template <class FindRegion>
OptionalHits fetch_listed(DatabaseCore& database, FindRegion find_region, std::span<const int64_t> ids) {
  check_unique_ids(ids);
  if (ids.empty()) return {};
  return with_mem_errors([&] {
    OptionalHits hits = read_region(database, *find_region(),
                                    [&](const RegionView& view) { return hits_in_order(view, ids); });
    for (const std::optional<AtomHit>& hit : hits)
      if (hit) charge_read_budget(ReadLimit::Output, *hit);
    return hits;
  });
}

}  // namespace

std::vector<AtomHit> query_atoms(const RegionView& view, const FetchQuery& query) {
  const AtomFilter filter{.unexpired_at = wall_clock_micros(),
                          .kind = query.kind,
                          .payload_contains = query.payload_filter ? &*query.payload_filter : nullptr,
                          .after_id = query.after_id.value_or(AtomFilter().after_id),
                          .created_from = query.created_from,
                          .created_before = query.created_before};
  AtomPages pages(view, filter, AtomDetail::Content,
                  query.newest ? AtomPages::Descending : AtomPages::Ascending);
  std::vector<AtomHit> hits;
  for (std::span<StoredAtom> page;
       !(page = pages.next(std::min(query.limit - hits.size(), kAtomsPerStatement))).empty();)
    for (StoredAtom& atom : page) hits.push_back(atom.hit());
  if (query.newest) std::ranges::reverse(hits);
  return hits;
}

std::vector<AtomHit> fetch_atoms(MemoryEngine& engine, std::string_view region, const FetchQuery& query) {
  return with_mem_errors(
      [&] { return fetch_from(engine.database(), *resolve_region(engine, region), query); });
}

std::vector<AtomHit> fetch(MemoryEngine& engine, std::string_view region, const FetchQuery& query) {
  return with_mem_errors([&] { return charged_as_output(fetch_atoms(engine, region, query)); });
}

std::vector<AtomHit> fetch_without_model(DatabaseCore& database, std::string_view region,
                                         const FetchQuery& query) {
  return with_mem_errors(
      [&] { return charged_as_output(fetch_from(database, *stored_region(database, region), query)); });
}

std::vector<AtomHit> fetch_by_kind(MemoryEngine& engine, std::string_view region, std::string_view kind,
                                   std::optional<JsonValue> payload_filter, uint64_t limit) {
  return fetch(engine, region,
               {.kind = std::string(kind), .payload_filter = std::move(payload_filter), .limit = limit});
}

std::optional<AtomHit> fetch_last(MemoryEngine& engine, std::string_view region, std::string_view kind) {
  std::vector<AtomHit> hits = fetch(engine, region, {.kind = std::string(kind), .limit = 1, .newest = true});
  if (hits.empty()) return std::nullopt;
  return std::move(hits.front());
}

OptionalHits fetch_by_ids(MemoryEngine& engine, std::string_view region, std::span<const int64_t> ids) {
  const auto find_region = [&] { return resolve_region(engine, region); };
  return fetch_listed(engine.database(), find_region, ids);
}

OptionalHits fetch_by_ids_without_model(DatabaseCore& database, std::string_view region,
                                        std::span<const int64_t> ids) {
  const auto find_region = [&] { return stored_region(database, region); };
  return fetch_listed(database, find_region, ids);
}

std::optional<AtomHit> fetch_one(MemoryEngine& engine, std::string_view region, int64_t atom_id) {
  return std::move(fetch_by_ids(engine, region, {&atom_id, 1}).front());
}

}  // namespace vorlane
