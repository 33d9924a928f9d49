#include "mem/recall/recall.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>

#include "base/clock.h"
#include "mem/access_log.h"
#include "mem/atoms/stored_atom.h"
#include "mem/atoms/stored_json.h"
#include "mem/engine.h"
#include "mem/error.h"
#include "mem/recall/candidates.h"
#include "mem/recall/expand.h"
#include "mem/recall/fusion.h"
#include "mem/recall/keywords.h"
#include "mem/recall/mmr.h"
#include "mem/recall/rerank.h"
#include "mem/region/region_read.h"

namespace vorlane {
namespace {

Embedding embed_query_text(DatabaseCore& database, const Region& region, std::string_view text) {
  std::vector<Embedding> vectors =
      region.embedder->embed_queries({&text, 1}, database.effective_cancel_token());
  check_cancelled(database);
  if (vectors.empty()) throw invalid("embedder returned no vector");
  return std::move(vectors.front());
}

Embedding query_vector(DatabaseCore& database, const Region& region, const RecallQuery& query) {
  if (!query.embedding && !query.text) throw invalid("recall requires either text or embedding");
  Embedding vector = query.embedding ? *query.embedding : embed_query_text(database, region, *query.text);
  validate_embedding(region.name, region.model.dim, vector, "query");
  return vector;
}

// With the payload filter in the form of what the region stores.
RecallQuery as_stored(RecallQuery query, const Region& region, const CancelFlag* cancel) {
  if (query.payload_filter && !region.encrypted())
    query.payload_filter = parse_json_operand(payload_filter_as_jsonb(*query.payload_filter, cancel), cancel);
  return query;
}

// One recall, from the checks of its query to its hits. All steps read in one frame, unless a reranker runs
// between them.
class Recall {
 public:
  Recall(DatabaseCore& database, const Region& region, const RecallQuery& query, Reranking reranking)
      : database_(database),
        region_(region),
        query_(as_stored(query, region, database.effective_cancel_token().get())),
        reranking_(std::move(reranking)),
        pin_(pin_region(database, region)) {
    check_fusion_weights(query.weights);
    validate_rrf_k(reranking_);
    vector_ = query_vector(database, region, query);
  }

  std::vector<AtomHit> run(const std::optional<MmrOptions>& mmr) {
    read_.emplace(database_, region_);
    now_ = wall_clock_micros();
    Candidates candidates = recall_candidates(*read_, query_, vector_, now_);
    if (query_.text) bm25_score_candidates(candidates.nearest, query_words(*query_.text), read_->cancel());

    std::vector<AtomHit> hits = rank(std::move(candidates));
    if (mmr) hits = vary(std::move(hits), *mmr);
    if (query_.graph_expand)
      std::ranges::move(graph_expand(read(), query_, ids_of(hits), now_), std::back_inserter(hits));

    read_.reset();
    check_cancelled(database_);
    return hits;
  }

 private:
  const RegionRead& read() { return read_ ? *read_ : read_.emplace(database_, region_); }

  std::vector<AtomHit> rank(Candidates candidates) {
    const int64_t as_of = query_.as_of_micros.value_or(now_);
    if (reranking_.reranker == nullptr || !query_.text)
      return fuse_and_order(candidates.nearest, query_.weights, as_of, query_.k);

    // No sealed atom can be forgotten while the reranker has its text.
    Shortlist shortlist(candidates.nearest, query_.weights, as_of);
    candidates = {};
    const AtomsInUseGuard in_use = database_.keys().mark_atoms_in_use(
        region_.encrypted() ? ids_of(shortlist.hits) : std::vector<int64_t>());
    read_.reset();
    return rerank_candidates(reranking_, *query_.text, std::move(shortlist), query_.k,
                             database_.effective_cancel_token());
  }

  // Hits whose atoms went while a reranker ran are left out.
  std::vector<AtomHit> vary(std::vector<AtomHit> hits, const MmrOptions& mmr) {
    std::vector<StoredAtom> atoms = read_atoms(read(), ids_of(hits), AtomDetail::Vector, now_);
    std::vector<AtomHit> kept, picked;
    std::vector<Embedding> vectors;
    for (AtomHit& hit : hits) {
      const auto atom = std::ranges::lower_bound(atoms, hit.id, {}, &StoredAtom::id);
      if (atom == atoms.end() || atom->id() != hit.id) continue;
      charge_read_budget(ReadLimit::Materialize, region_.model.dim * sizeof(float));
      validate_embedding(region_.name, region_.model.dim, vectors.emplace_back(atom->vector()), "stored");
      kept.push_back(std::move(hit));
    }
    for (const size_t position : mmr_select(vectors, vector_, mmr, read().cancel()))
      picked.push_back(std::move(kept[position]));
    return picked;
  }

  DatabaseCore& database_;
  const Region& region_;
  const RecallQuery query_;
  const Reranking reranking_;
  const RegionInUseGuard pin_;
  Embedding vector_;
  int64_t now_ = 0;
  std::optional<RegionRead> read_;
};

std::vector<AtomHit> recall_for_caller(MemoryEngine& engine, const Region& region, const RecallQuery& query,
                                       const std::optional<MmrOptions>& mmr) {
  if (query.k == 0) return {};
  std::vector<AtomHit> hits = Recall(engine.database(), region, query, engine.reranking()).run(mmr);
  AccessLog::of(engine.database()).note(region.id, ids_of(hits), wall_clock_micros());
  for (const AtomHit& hit : hits) charge_read_budget(ReadLimit::Output, hit);
  return hits;
}

// Null when nothing is to be picked: then the region is not even looked for.
RegionHandle region_for_mmr(MemoryEngine& engine, std::string_view name, const RecallQuery& query,
                            const MmrOptions& mmr) {
  check_cancelled(engine.database());
  check_mmr_options(query, mmr);
  if (query.k == 0 || mmr.k == 0) return nullptr;
  RegionHandle region = resolve_region(engine, name);
  check_mmr_limits(region->model, query.k, mmr);
  return region;
}

}  // namespace

std::vector<AtomHit> recall(MemoryEngine& engine, std::string_view region, const RecallQuery& query) {
  return with_mem_errors(
      [&] { return recall_for_caller(engine, *resolve_region(engine, region), query, std::nullopt); });
}

std::vector<AtomHit> recall_mmr(MemoryEngine& engine, std::string_view region, const RecallQuery& query,
                                const MmrOptions& mmr) {
  return with_mem_errors([&] {
    const RegionHandle handle = region_for_mmr(engine, region, query, mmr);
    return handle ? recall_for_caller(engine, *handle, query, mmr) : std::vector<AtomHit>();
  });
}

void preflight_mmr(MemoryEngine& engine, std::string_view region, uint64_t fetch_k, const MmrOptions& mmr) {
  with_mem_errors([&] {
    if (const RegionHandle handle = region_for_mmr(engine, region, {.k = fetch_k}, mmr))
      RegionRead(engine.database(), *handle).check_cancelled();
  });
}

std::vector<AtomHit> recall_core(DatabaseCore& database, const Region& region, const RecallQuery& query) {
  if (query.k == 0) return {};
  return Recall(database, region, query, Reranking()).run(std::nullopt);
}

}  // namespace vorlane
