#include "ai/run/llm_calls.h"

#include <fmt/core.h>

#include "ai/graph/traces.h"
#include "llm/request_hash.h"

namespace vorlane {
namespace {

LlmOutcome ask(LlmClient& client, const CompletionRequest& request, const StopCheck& check) {
  try {
    return client.complete(request, check);
  } catch (const LlmError& failure) {
    return failure;
  }
}

LlmTrace trace_of(const LlmCallRecord& call, const PromptProvenance& prompt) {
  return {.request_hash = request_hash(call.model_id, call.request),
          .model_id = call.model_id,
          .response = outcome_json(call.outcome, LlmCallRecord::kAttempt),
          .cost_usd = cost_of(call.outcome),
          .prompt = JsonObject{{"node", to_string(prompt.id)},
                               {"version", prompt.version},
                               {"hash", prompt.hash},
                               {"source", to_string(prompt.source)}}};
}

AgentError persistence_failure(LostTraces lost) {
  const std::string message = fmt::format("failed to persist LLM traces ({} confirmed; {} retained)",
                                          lost.confirmed, lost.retained.size());
  return AgentError(message, std::make_shared<const LostTraces>(std::move(lost)));
}

}  // namespace

LlmCallRecord call_llm(LlmClient& client, CompletionRequest request, const StopCheck& check) {
  LlmOutcome outcome = ask(client, request, check);
  return {std::move(request), std::move(outcome), std::string(client.model_id()), client.client_identity()};
}

void persist_llm_calls(const BeliefGraph& graph, RunUsage& usage, std::span<const LlmCallRecord> calls,
                       const PromptProvenance& prompt) {
  for (const LlmCallRecord& call : calls) charge_llm_call(usage, call.outcome);
  size_t confirmed = 0;
  try {
    for (; confirmed < calls.size(); ++confirmed) record_llm_call(graph, trace_of(calls[confirmed], prompt));
  } catch (const Error&) {
    throw persistence_failure(
        {usage, confirmed, {calls.begin() + confirmed, calls.end()}, prompt, std::current_exception()});
  }
}

}  // namespace vorlane
