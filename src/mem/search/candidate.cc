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

AtomHit ranked_hit(const RecallCandidate& candidate, float relevance) {
  return {candidate, Text::secret(candidate.text), parse_candidate_payload(candidate.payload), relevance,
          candidate.distance};
}

}  // namespace vorlane
