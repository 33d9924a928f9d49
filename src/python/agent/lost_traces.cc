#include "python/agent/lost_traces.h"

#include "ai/run/llm_calls.h"
#include "llm/request_hash.h"
#include "python/agent/completion.h"
#include "python/binding/call_python.h"
#include "python/binding/guarded.h"
#include "python/json.h"

namespace vorlane {
namespace {

PyRef usage_dict(const RunUsage& usage) {
  return make_dict({{"steps", to_python(usage.steps)},
                    {"tokens", to_python(usage.tokens)},
                    {"wall_secs", to_python(usage.wall_secs)},
                    {"cost_usd", to_python(usage.cost_usd)},
                    {"proposals", to_python(usage.proposals)},
                    {"checker_calls", to_python(usage.checker_calls)}});
}

PyRef prompt_dict(const PromptProvenance& prompt) {
  return make_dict({{"hash", to_python(prompt.hash)},
                    {"id", to_python(to_string(prompt.id))},
                    {"source", to_python(to_string(prompt.source))},
                    {"text", to_python(prompt.text)},
                    {"version", to_python(prompt.version)}});
}

PyRef outcome_dict(const LlmOutcome& outcome) {
  if (const auto* failure = std::get_if<LlmError>(&outcome))
    return make_dict({{"kind", to_python("error")}, {"error", llm_error_dict(*failure)}});
  return make_dict(
      {{"kind", to_python("response")}, {"response", to_python(std::get<CompletionResponse>(outcome))}});
}

PyRef call_dict(const LlmCallRecord& call, const PromptProvenance& prompt) {
  return make_dict({{"request", llm_request_to_python(call.request, call.model_id)},
                    {"request_hash", to_python(request_hash(call.model_id, call.request))},
                    {"model_id", to_python(call.model_id)},
                    {"client", to_python(call.client.to_json())},
                    {"prompt", prompt_dict(prompt)},
                    {"attempt", to_python(LlmCallRecord::kAttempt)},
                    {"outcome", outcome_dict(call.outcome)}});
}

PyRef recovery_dict(const LostTraces& lost) {
  const auto convert = [&](const LlmCallRecord& call) { return call_dict(call, lost.prompt); };
  return make_dict({{"usage", usage_dict(lost.usage)},
                    {"confirmed_persisted", to_python(lost.confirmed)},
                    {"calls", make_list(lost.retained, convert)}});
}

PyRef exception_object(const std::exception_ptr& exception) {
  guarded(0, [&]() -> int { std::rethrow_exception(exception); });
  return take_pending_exception();
}

}  // namespace

void raise_with_lost_traces(const AgentError& error) {
  const LostTraces& lost = *error.lost_traces();
  const PyRef exception = exception_object(std::make_exception_ptr(error));
  check_status(PyObject_SetAttrString(exception.get(), "recovery", recovery_dict(lost).get()));
  check_status(PyObject_SetAttrString(exception.get(), "storage_error", exception_object(lost.cause).get()));
  PyErr_SetObject(PyExceptionInstance_Class(exception.get()), exception.get());
  throw PythonError();
}

}  // namespace vorlane
