#include "mem/write/remember_keyed.h"

#include <tsl/robin_set.h>

#include <algorithm>

#include "base/clock.h"
#include "base/quote.h"
#include "mem/access_log.h"
#include "mem/atoms/live_atoms.h"
#include "mem/engine.h"
#include "mem/erase/erase_atoms.h"
#include "mem/error.h"
#include "mem/region/region_read.h"
#include "mem/region/region_write.h"
#include "mem/tables/stored_row.h"
#include "mem/write/idempotency.h"
#include "mem/write/insert_atoms.h"

namespace vorlane {
namespace {

using Outcomes = std::vector<RememberOutcome>;
using Requests = std::span<const KeyedRequest>;

void check_key(std::string_view key) {
  if (key.empty()) throw invalid("empty idempotency key");
}

void check_batch_keys(std::span<const KeyedAtom> entries) {
  tsl::robin_set<std::string_view> seen;
  for (const KeyedAtom& entry : entries) {
    check_key(entry.key);
    if (!seen.insert(entry.key).second)
      throw invalid("idempotency key {} appears twice in one batch", debug_quote(entry.key));
  }
}

const Key32* mac_key_of(const Region& region) {
  return region.keys ? &region.keys->identity_mac_key : nullptr;
}

std::vector<KeyedRequest> make_requests(const Region& region, std::span<const KeyedAtom> entries) {
  std::vector<KeyedRequest> requests;
  for (const KeyedAtom& entry : entries)
    requests.push_back(make_keyed_request(mac_key_of(region), entry.key, entry.atom));
  return requests;
}

std::vector<PreparedAtom> prepare_entries(const DatabaseCore& database, const Region& region,
                                          std::span<const KeyedAtom> entries) {
  std::vector<const NewAtom*> atoms;
  for (const KeyedAtom& entry : entries) atoms.push_back(&entry.atom);
  return prepare_atoms(database, region, atoms);
}

bool is_replay(const std::optional<IdempotencyBinding>& binding) { return binding && binding->same_request; }

// The atoms that the keys name for other requests than these.
std::vector<int64_t> atoms_of_other_requests(const IdempotencyBindings& bindings) {
  std::vector<int64_t> ids;
  for (const auto& binding : bindings)
    if (binding && !binding->same_request) ids.push_back(binding->atom_id);
  return ids;
}

IdempotencyBindings lookup_without_conflict(const RegionView& view, Requests requests) {
  IdempotencyBindings bindings = lookup_idempotency_bindings(view, requests);
  const std::vector<int64_t> others = atoms_of_other_requests(bindings);
  if (!others.empty()) throw MemError(MemError::IdempotencyConflict, others.front());
  return bindings;
}

// The atoms whose place is taken. Beside a damaged file of atom keys one that is not live goes too, or it
// would come back with the right file.
std::vector<int64_t> replaced_atoms(const RegionView& view, Requests requests,
                                    const IdempotencyBindings& bindings) {
  const std::vector<std::optional<int64_t>> bound = bound_atoms(view, requests);
  std::vector<int64_t> ids;
  for (size_t i = 0; i < bound.size(); ++i)
    if (bound[i] && !is_replay(bindings[i])) ids.push_back(*bound[i]);

  std::vector<int64_t> replaced;
  for (const Row& row : unexpired_atom_rows(view, ids, wall_clock_micros()))
    replaced.push_back(expect_integer_value(row[0]));
  return replaced;
}

// The outcomes when every request repeats an earlier one. Else the write has to look again, since the keys
// may be bound while the embedder runs.
std::optional<Outcomes> probe_replays(DatabaseCore& database, const Region& region, Requests requests) {
  Outcomes outcomes;
  for (const auto& binding : lookup_without_conflict(RegionRead(database, region), requests)) {
    if (!binding) return std::nullopt;
    outcomes.push_back({binding->atom_id, false});
  }
  return outcomes;
}

// Stores the atoms of the requests that are no replays, and binds their keys to them.
Outcomes insert_and_bind(RegionWrite& write, Requests requests, const IdempotencyBindings& bindings,
                         std::vector<PreparedAtom> atoms) {
  std::vector<PreparedAtom> missing;
  for (size_t i = 0; i < atoms.size(); ++i)
    if (!is_replay(bindings[i])) missing.push_back(std::move(atoms[i]));
  const std::vector<int64_t> ids = insert_atoms(write, missing);

  Outcomes outcomes;
  auto next_id = ids.begin();
  for (size_t i = 0; i < requests.size(); ++i) {
    if (is_replay(bindings[i])) {
      outcomes.push_back({bindings[i]->atom_id, false});
    } else {
      bind_idempotency_key(write, requests[i], *next_id);
      outcomes.push_back({*next_id++, true});
    }
  }
  return outcomes;
}

// What both kinds of batch begin with. `store(database, region)` does the rest.
template <class Store>
Outcomes run_keyed_batch(MemoryEngine& engine, std::string_view region_name,
                         std::span<const KeyedAtom> entries, Store store) {
  return with_mem_errors([&]() -> Outcomes {
    check_cancelled(engine.database());
    if (entries.empty()) return {};
    const RegionHandle region = resolve_region(engine, region_name);
    check_batch_keys(entries);
    const RegionInUseGuard pin = pin_region(engine.database(), *region);
    return store(engine.database(), *region);
  });
}

}  // namespace

RememberOutcome remember_if_absent_keyed(MemoryEngine& engine, std::string_view region_name,
                                         const NewAtom& atom, std::string_view key,
                                         const Provenance& provenance) {
  return with_mem_errors([&] {
    check_key(key);
    DatabaseCore& database = engine.database();
    const RegionHandle region = resolve_region(engine, region_name);
    const RegionInUseGuard pin = pin_region(database, *region);
    validate_atom(*region, atom);
    const KeyedRequest request = make_keyed_request(mac_key_of(*region), key, atom, provenance);
    if (const auto replays = probe_replays(database, *region, {&request, 1})) return replays->front();

    const PreparedAtom prepared = prepare_atom(database, *region, atom);
    return write_region(database, *region, [&](RegionWrite& write) -> RememberOutcome {
      if (const auto binding = lookup_without_conflict(write, {&request, 1}).front())
        return {binding->atom_id, false};
      const int64_t id = insert_atom(write, prepared, provenance);
      bind_idempotency_key(write, request, id);
      return {id, true};
    });
  });
}

Outcomes remember_if_absent_keyed_batch(MemoryEngine& engine, std::string_view region_name,
                                        std::span<const KeyedAtom> entries) {
  return run_keyed_batch(engine, region_name, entries, [&](DatabaseCore& database, const Region& region) {
    for (const KeyedAtom& entry : entries) validate_atom(region, entry.atom);
    const std::vector<KeyedRequest> requests = make_requests(region, entries);
    if (auto replays = probe_replays(database, region, requests)) return *std::move(replays);

    std::vector<PreparedAtom> atoms = prepare_entries(database, region, entries);
    return write_region(database, region, [&](RegionWrite& write) {
      return insert_and_bind(write, requests, lookup_without_conflict(write, requests), std::move(atoms));
    });
  });
}

RememberOutcome remember_replacing_keyed(MemoryEngine& engine, std::string_view region, const NewAtom& atom,
                                         std::string_view key) {
  const KeyedAtom entry{atom, Text::secret(key)};
  return remember_replacing_keyed_batch(engine, region, {&entry, 1}).front();
}

Outcomes remember_replacing_keyed_batch(MemoryEngine& engine, std::string_view region_name,
                                        std::span<const KeyedAtom> entries) {
  return run_keyed_batch(engine, region_name, entries, [&](DatabaseCore& database, const Region& region) {
    std::vector<PreparedAtom> atoms = prepare_entries(database, region, entries);
    const std::vector<KeyedRequest> requests = make_requests(region, entries);
    std::vector<int64_t> replaced;
    Outcomes outcomes = write_region(database, region, [&](RegionWrite& write) {
      const IdempotencyBindings bindings = lookup_idempotency_bindings(write, requests);
      replaced = replaced_atoms(write, requests, bindings);
      erase_atoms(write, replaced);
      return insert_and_bind(write, requests, bindings, std::move(atoms));
    });
    AccessLog::of(database).forget(region.id, replaced);
    if (!replaced.empty() || !std::ranges::all_of(outcomes, &RememberOutcome::inserted))
      erase_left_keys(database);
    return outcomes;
  });
}

}  // namespace vorlane
