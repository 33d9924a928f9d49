#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "ai/prompts.h"
#include "mem/search/recall_query.h"

namespace vorlane {

class ProposalOperator;
class Verifier;

struct AgentConfig {
  // What is recalled into the prompt of each turn, and how many atoms of it; 0: nothing is.
  RecallContext recall_context = RecallContext::narrative();
  uint64_t recall_context_k = 5;

  // For every request but those of a proposer.
  std::optional<uint64_t> seed = 1;
  float temperature = 0;

  uint32_t drift_bound = 5;        // violations that a run may have behind it and still go on
  uint32_t max_replans = 3;        // returns to planning
  uint32_t max_tool_attempts = 3;  // of a call that changes nothing; 0 counts as 1
  uint32_t max_react_steps = 6;    // turns for one attempt at a task
  uint32_t max_repairs = 2;        // of a rejected candidate

  PromptLibrary prompts = {};
  std::shared_ptr<Verifier> verifier = {};          // null: the model judges itself
  std::shared_ptr<ProposalOperator> proposer = {};  // only discovery needs one
};

}  // namespace vorlane
