#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <vector>

#include "ai/graph/artifacts.h"
#include "ai/run/agent.h"

namespace vorlane {

struct DiscoveryGoal {
  Goal goal;
  VerifiedKind kind = VerifiedKind::Construction;
  double baseline_score = 0;     // what the first artifact of each cell must beat
  uint64_t archive_width = 16;   // how many of the best the operator is shown
  uint32_t max_idle_rounds = 5;  // in a row without a better score
  uint32_t max_mints = 100;
};

// A candidate is accepted when the checker is satisfied and its score is finite. It is valid, satisfied or
// not, when its score is finite and above 0.
struct DiscoveryReport {
  TerminatedBy terminated_by = {TerminatedBy::Incomplete};
  std::vector<AtomId> minted = {};
  std::optional<AtomId> verified = {};          // the first of them with the highest score
  std::optional<JsonValue> best_artifact = {};  // of the accepted ones
  double best_score = -std::numeric_limits<double>::infinity();
  double best_valid_score = 0;
  std::optional<Text> sample_reject_reason = {};  // of the first that was not valid
  uint32_t proposals = 0;                         // rounds
  uint32_t checker_calls = 0;
  uint32_t valid_candidates = 0;
  uint32_t barren_rounds = 0;  // in which the operator gave nothing
  uint32_t cross_check_failures = 0;
  bool chain_valid = false;
};

// Searches in rounds: the agent's operator proposes, its verifier scores, and what beats the best of its cell
// and passes a second look is minted. The verifier must be a deterministic checker. Progress is written to
// the standard error.
DiscoveryReport run_discovery(const Agent& agent, const DiscoveryGoal& goal,
                              const StopCheck& check = never_stop);

}  // namespace vorlane
