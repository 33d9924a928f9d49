#include "mem/edges/fetch_edges.h"
#include "mem/edges/link.h"
#include "mem/erase/forget.h"
#include "mem/read/count.h"
#include "mem/read/fetch.h"
#include "mem/read/summarize.h"
#include "mem/read/verify.h"
#include "mem/similarity/evolve.h"
#include "mem/write/update_payload.h"
#include "python/json.h"
#include "python/memory/memory.h"
#include "python/memory/policy.h"
#include "python/memory/records.h"

namespace vorlane {
namespace {

using Ids = std::vector<int64_t>;

// The filter is converted after all other arguments.
std::vector<AtomHit> fetch_kind(const Memory& memory, std::string_view region, std::string kind,
                                PyObject* payload_filter, uint64_t limit, bool newest,
                                std::optional<int64_t> after_id) {
  const FetchQuery query{.kind = std::move(kind),
                         .payload_filter = from_python<std::optional<JsonValue>>(payload_filter),
                         .after_id = after_id,
                         .limit = limit,
                         .newest = newest};
  return memory.run([&](MemoryEngine& engine) { return fetch(engine, region, query); });
}

std::optional<AtomHit> fetch_id(const Memory& memory, std::string_view region, int64_t atom_id) {
  return memory.run([&](MemoryEngine& engine) { return fetch_one(engine, region, atom_id); });
}

std::vector<std::optional<AtomHit>> fetch_ids(const Memory& memory, std::string_view region, Ids ids) {
  return memory.run([&](MemoryEngine& engine) { return fetch_by_ids(engine, region, ids); });
}

std::optional<AtomHit> fetch_newest(const Memory& memory, std::string_view region, std::string_view kind) {
  return memory.run([&](MemoryEngine& engine) { return fetch_last(engine, region, kind); });
}

uint64_t count_kind(const Memory& memory, std::string_view region, std::string_view kind) {
  return memory.run([&](MemoryEngine& engine) { return count(engine, region, kind); });
}

PyRef kind_summary_to_python(const KindSummary& summary) {
  return make_dict({{"kind", to_python(summary.kind)},
                    {"count", to_python(summary.count)},
                    {"earliest", to_python(summary.earliest)},
                    {"latest", to_python(summary.latest)},
                    {"avg_importance", to_python(summary.avg_importance)},
                    {"avg_confidence", to_python(summary.avg_confidence)}});
}

PyRef summarize_kinds(const Memory& memory, std::string_view region, int64_t since_micros,
                      std::optional<Text> after_kind, uint64_t limit) {
  const SummaryRequest request{since_micros, std::move(after_kind), limit};
  const SummaryPage page =
      memory.run([&](MemoryEngine& engine) { return summarize(engine, region, request); });
  return make_dict({{"total", to_python(page.total)},
                    {"kinds", make_list(page.kinds, kind_summary_to_python)},
                    {"next_after_kind", to_python(page.next_after_kind)}});
}

bool replace_payload(const Memory& memory, std::string_view region, int64_t atom_id, JsonValue payload) {
  return memory.run(
      [&](MemoryEngine& engine) { return update_atom_payload(engine, region, atom_id, payload); });
}

void add_edge(const Memory& memory, std::string_view region, int64_t src, int64_t dst, std::string_view kind,
              float weight) {
  const EdgeRecord edge{src, dst, edge_kind_from_py(kind), weight};
  memory.run([&](MemoryEngine& engine) { link(engine, region, edge); });
}

bool remove_edge(const Memory& memory, std::string_view region, int64_t src, int64_t dst,
                 std::string_view kind) {
  const EdgeKey edge{src, dst, edge_kind_from_py(kind)};
  return memory.run([&](MemoryEngine& engine) { return unlink(engine, region, edge); });
}

PyRef find_edges(const Memory& memory, std::string_view region, std::optional<int64_t> src,
                 std::optional<int64_t> dst, std::optional<std::string_view> kind, uint64_t limit) {
  EdgeQuery query{.limit = limit};
  if (src) query.src = Ids{*src};
  if (dst) query.dst = Ids{*dst};
  if (kind) query.kind = edge_kind_from_py(*kind);
  return edges_to_python(
      memory.run([&](MemoryEngine& engine) { return fetch_edges(engine, region, query); }));
}

PyRef evolve_atom(const Memory& memory, std::string_view region, int64_t atom_id, uint64_t neighbors,
                  float max_distance) {
  const EvolveOutcome outcome = memory.run(
      [&](MemoryEngine& engine) { return evolve(engine, region, atom_id, neighbors, max_distance); });
  return make_dict(
      {{"links_added", to_python(outcome.links_added)}, {"importance", to_python(outcome.importance)}});
}

uint64_t evict_atoms(const Memory& memory, std::string_view region, EvictionPolicy policy) {
  return memory.run([&](MemoryEngine& engine) { return evict(engine, region, policy); });
}

ErasureReceipt forget_atoms(const Memory& memory, std::string_view region, Ids ids, bool force,
                            bool cascade_dependents) {
  const auto erase = cascade_dependents ? forget_with_dependents : forget;
  return memory.run([&](MemoryEngine& engine) { return erase(engine, region, ids, Force{force}); });
}

std::vector<AtomAttestation> verify_atoms(const Memory& memory, std::string_view region, Ids ids) {
  return memory.run([&](MemoryEngine& engine) { return verify(engine, region, ids); });
}

}  // namespace

std::vector<FunctionDefinition> describe_atom_methods() {
  return {
      define_method<fetch_kind>(
          "fetch($self, region, kind, *, payload_filter=None, limit=100, newest=False, after_id=None)",
          "Non-semantic fetch of a `kind`, optionally narrowed by a JSONB\n"
          "`payload_filter`.\n"
          "\n"
          "Always id-ascending; `newest` takes the last `limit` rows, `after_id` pages."),
      define_method<fetch_id>("fetch_one($self, region, atom_id)", "The live atom with this id, if any."),
      define_method<fetch_ids>("fetch_by_ids($self, region, ids)",
                               "Fetch requested atoms in input order; missing atoms are returned as `None`."),
      define_method<count_kind>("count($self, region, kind)", "How many live atoms of `kind` there are."),
      define_method<add_edge>(
          "link($self, region, src, dst, kind, weight=1.0)",
          "Link two atoms with a typed edge\n"
          "(causes/contradicts/refines/precedes/supersedes/derived_from/depends_on/similar_to).\n"
          "An atom supersedes only while it lives."),
      define_method<remove_edge>("unlink($self, region, src, dst, kind)",
                                 "Remove one exact typed edge. Returns false when it does not exist."),
      define_method<evict_atoms>(
          "evict($self, region, policy)",
          "Evict atoms by policy; returns the number removed. Waits as `forget` does."),
      define_method<forget_atoms>(
          "forget($self, region, ids, force=False, cascade_dependents=False)",
          "Forget atoms, optionally including their transitive provenance dependents.\n"
          "\n"
          "Encrypted regions use cryptographic erasure and return its receipt. Waits a second\n"
          "for embedders and rerankers, and is then refused. What a forgotten atom has\n"
          "superseded is recalled again."),
      define_method<verify_atoms>("verify($self, region, ids)",
                                  "Attest the integrity/origin of atoms (encrypted regions)."),
      define_method<replace_payload>("update_atom_payload($self, region, atom_id, payload)",
                                     "Replace an atom's JSON payload; returns false for an exact no-op."),
      define_method<fetch_newest>("fetch_last($self, region, kind)",
                                  "The most recently created atom of `kind`, if any."),
      define_method<find_edges>("fetch_edges($self, region, *, src=None, dst=None, kind=None, limit=1000)",
                                "Read at most `limit` live region-local edges, optionally filtered by\n"
                                "`src`/`dst`/`kind`; each is `{src, dst, kind, weight, evidence}`."),
      define_method<evolve_atom>(
          "evolve($self, region, atom_id, neighbors, max_distance)",
          "Recompute an atom's `similar_to` links by ANN search; returns\n"
          "`{links_added, importance}`. That importance replaces the one that you gave."),
      define_method<summarize_kinds>(
          "summarize($self, region, since_micros, *, after_kind=None, limit=256)",
          "One bounded kind-summary page since `since_micros`: `{total, kinds, next_after_kind}`.\n"
          "`after_kind=next_after_kind` gives the next page, until that is `None`."),
  };
}

}  // namespace vorlane
