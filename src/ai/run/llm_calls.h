#pragma once

#include <cstdint>
#include <exception>
#include <span>
#include <string>
#include <vector>

#include "ai/error.h"
#include "ai/prompts.h"
#include "ai/run/budget.h"
#include "llm/client.h"

namespace vorlane {

class BeliefGraph;

// One call to a model as it was made.
struct LlmCallRecord {
  // An agent never asks twice for the same answer.
  static constexpr uint32_t kAttempt = 1;

  CompletionRequest request;
  LlmOutcome outcome;
  std::string model_id;
  ClientIdentity client;
};

// A failure of the model is an outcome like any other.
LlmCallRecord call_llm(LlmClient& client, CompletionRequest request, const StopCheck& check);

// Calls that were paid for, but whose traces could not be written.
struct LostTraces {
  RunUsage usage;                       // with all of them charged
  size_t confirmed;                     // how many traces were written before
  std::vector<LlmCallRecord> retained;  // in the order of the calls
  PromptProvenance prompt;              // of each
  std::exception_ptr cause;             // an Error
};

// Charges all calls, then writes the trace of each. Whatever Error stops that, a cancellation too, becomes an
// AgentError that has the calls which are left.
void persist_llm_calls(const BeliefGraph& graph, RunUsage& usage, std::span<const LlmCallRecord> calls,
                       const PromptProvenance& prompt);

}  // namespace vorlane
