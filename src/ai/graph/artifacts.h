#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "ai/graph/belief_graph.h"
#include "ai/verifier.h"

namespace vorlane {

// What a search has found: candidates that a checker has accepted, and the best of them minted for good.

enum class VerifiedKind : uint8_t { Construction, Lemma };
inline std::string_view to_string(VerifiedKind kind) {
  return kind == VerifiedKind::Lemma ? "lemma" : "construction";
}

AtomId add_candidate(const BeliefGraph& graph, const Text& artifact, double score);

// An immutable copy of the candidate's text, with who has checked it. Any atom will do as the candidate.
AtomId add_verified_artifact(const BeliefGraph& graph, AtomId candidate_atom, VerifiedKind kind,
                             const Attestation& attestation, double score);

struct ScoredAtom {
  AtomId id;
  Text text;
  double score;  // of its payload; 0 where that has none
};

// The `k` best, and the best first. Equal ones come in the order of the kinds, then of their ids.
std::vector<ScoredAtom> top_scored(const BeliefGraph& graph, std::span<const std::string_view> kinds,
                                   uint64_t k);

// All that somebody needs to check an artifact again.
struct VerifiedExport {
  AtomId atom;
  VerifiedKind kind;
  Text artifact;
  double score;
  Text checker_id;
  Text checker_version;
  int64_t checked_at_micros;
};

// Nothing for an atom of any other kind.
std::optional<VerifiedExport> export_verified_artifact(const BeliefGraph& graph, AtomId atom);

}  // namespace vorlane
