#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "mem/atoms/atom_hit.h"

namespace vorlane {

// An atom that a search has found, before it is ranked. Of thousands only a few become hits, so what it has
// stays where it lies.
struct RecallCandidate : AtomFacts {
  std::string_view text = {};
  std::string_view payload = "null";   // JSON
  std::optional<float> distance = {};  // none under cosine where its vector or that of the query is zero
  float keyword_score = 0;
};

// The order of candidates, for whatever has a `distance` and an `id`: the nearest first, those without a
// distance last, equal ones by id.
inline constexpr auto is_nearer = [](const auto& a, const auto& b) {
  if (a.distance == b.distance) return a.id < b.id;
  return a.distance && (!b.distance || *a.distance < *b.distance);
};

// Of candidates or of hits.
template <class Atom>
std::vector<int64_t> ids_of(const std::vector<Atom>& atoms) {
  std::vector<int64_t> ids;
  ids.reserve(atoms.size());
  for (const AtomFacts& atom : atoms) ids.push_back(atom.id);
  return ids;
}

JsonValue parse_candidate_payload(std::string_view text);  // its strings are secret

AtomHit ranked_hit(const RecallCandidate& candidate, float relevance);

}  // namespace vorlane
