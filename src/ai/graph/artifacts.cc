#include "ai/graph/artifacts.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <compare>

#include "ai/graph/error.h"
#include "ai/graph/store.h"
#include "base/clock.h"
#include "json/members.h"
#include "json/number.h"

namespace vorlane {
namespace {

std::string_view atom_kind(VerifiedKind kind) {
  return kind == VerifiedKind::Lemma ? record_kind::kVerifiedLemma : record_kind::kVerifiedConstruction;
}

// A finite score stays finite, however large: the engine refuses any other importance.
float importance_of(double score) {
  return static_cast<float>(std::isfinite(score) ? std::clamp<double>(score, -FLT_MAX, FLT_MAX) : score);
}

double read_score(const JsonValue& payload) { return find_finite_number(payload, "score").value_or(0); }

// Keeps the `k` best of the atoms that it is shown.
class BestAtoms {
 public:
  explicit BestAtoms(uint64_t k) noexcept : k_(k) {}

  void add(StoredAtom& atom) {
    Entry entry{{atom.id(), {}, read_score(atom.payload())}, shown_++};
    if (heap_.size() == k_) {
      if (heap_.empty() || !is_better(entry, heap_.front())) return;
      std::ranges::pop_heap(heap_, is_better);
      heap_.pop_back();
    }
    entry.atom.text = atom.text();
    heap_.push_back(std::move(entry));
    std::ranges::push_heap(heap_, is_better);
  }

  std::vector<ScoredAtom> finish() && {
    std::ranges::sort_heap(heap_, is_better);
    std::vector<ScoredAtom> atoms;
    for (Entry& entry : heap_) atoms.push_back(std::move(entry.atom));
    return atoms;
  }

 private:
  struct Entry {
    ScoredAtom atom;
    uint64_t position;
  };

  static bool is_better(const Entry& a, const Entry& b) {
    const std::strong_ordering order = std::strong_order(a.atom.score, b.atom.score);
    return order == 0 ? a.position < b.position : order > 0;
  }

  const uint64_t k_;
  uint64_t shown_ = 0;
  std::vector<Entry> heap_;  // the worst on top
};

}  // namespace

AtomId add_candidate(const BeliefGraph& graph, const Text& artifact, double score) {
  return add_record(graph, {.kind = record_kind::kCandidate,
                            .text = artifact,
                            .payload = JsonObject{{"score", f64_to_json(score)}},
                            .importance = importance_of(score)});
}

AtomId add_verified_artifact(const BeliefGraph& graph, AtomId candidate_atom, VerifiedKind kind,
                             const Attestation& attestation, double score) {
  const std::optional<AtomHit> candidate = find_record(graph, candidate_atom);
  if (!candidate) throw GraphError(GraphError::CandidateNotFound, candidate_atom);
  return add_record(graph,
                    {.kind = atom_kind(kind),
                     .text = candidate->text,
                     .payload = JsonObject{{"score", f64_to_json(score)},
                                           {"checker_id", attestation.checker_id},
                                           {"checker_version", attestation.checker_version},
                                           {"checked_at_micros", wall_clock_micros()},
                                           {"candidate", candidate_atom}},
                     .importance = importance_of(score),
                     .immutable = true},
                    {{{candidate_atom, EdgeKind::DerivedFrom}}});
}

std::vector<ScoredAtom> top_scored(const BeliefGraph& graph, std::span<const std::string_view> kinds,
                                   uint64_t k) {
  return read_graph(graph, [&](const RegionView& view) {
    BestAtoms best(k);
    for (const std::string_view kind : kinds)
      visit_first_records(view, kind, [&](StoredAtom& atom) { best.add(atom); });
    return std::move(best).finish();
  });
}

std::optional<VerifiedExport> export_verified_artifact(const BeliefGraph& graph, AtomId atom) {
  const std::optional<AtomHit> record = find_record(graph, atom);
  if (!record) return std::nullopt;
  const VerifiedKind kind =
      record->kind == record_kind::kVerifiedLemma ? VerifiedKind::Lemma : VerifiedKind::Construction;
  if (record->kind != atom_kind(kind)) return std::nullopt;
  const JsonValue& payload = record->payload;
  return VerifiedExport{.atom = atom,
                        .kind = kind,
                        .artifact = record->text,
                        .score = read_score(payload),
                        .checker_id = string_or_empty(payload, "checker_id"),
                        .checker_version = string_or_empty(payload, "checker_version"),
                        .checked_at_micros = find_integer<int64_t>(payload, "checked_at_micros").value_or(0)};
}

}  // namespace vorlane
