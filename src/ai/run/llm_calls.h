#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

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

// A run cannot go on. Failures of the graph, the memory engine and the model pass through it as they are.
class AgentError : public Error {
 public:
  explicit AgentError(std::string_view text) : Error("agent: " + std::string(text)) {}
  explicit AgentError(LostTraces lost);

  // Null for any other failure.
  const LostTraces* lost_traces() const noexcept { return lost_.get(); }

 private:
  std::shared_ptr<const LostTraces> lost_;
};

// Charges all calls, then writes the trace of each. Whatever Error stops that, a cancellation too, becomes an
// AgentError that has the calls which are left.
void persist_llm_calls(const BeliefGraph& graph, RunUsage& usage, std::span<const LlmCallRecord> calls,
                       const PromptProvenance& prompt);

}  // namespace vorlane
