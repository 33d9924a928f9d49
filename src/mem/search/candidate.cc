#include "mem/search/candidate.h"

#include <utility>

#include "json/read.h"
#include "mem/error.h"

namespace vorlane {

JsonValue parse_candidate_payload(std::string_view text) {
  auto payload = read_secret_json(text);
  if (!payload) throw invalid("stored payload is invalid JSON: {}", payload.failure().message());
  return *std::move(payload);
}

AtomHit ranked_hit(RecallCandidate candidate, float relevance) {
  AtomHit hit{static_cast<const AtomFacts&>(candidate)};
  hit.text = std::move(candidate.text);
  hit.payload = parse_candidate_payload(candidate.payload);
  hit.relevance = relevance;
  hit.distance = candidate.distance;
  return hit;
}

}  // namespace vorlane
