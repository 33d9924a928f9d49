#include "llm/replay.h"

#include "llm/outcome.h"
#include "llm/request_hash.h"

namespace vorlane {

ReplayClient::ReplayClient(std::string model_id, std::vector<RecordedCall> calls)
    : model_id_(std::move(model_id)), outcomes_(calls.size()) {
  for (RecordedCall& call : calls) outcomes_[std::move(call.request_hash)] = std::move(call.outcome);
}

CompletionResponse ReplayClient::complete(const CompletionRequest& request, const StopCheck&) {
  const std::string hash = request_hash(model_id_, request);
  const auto found = outcomes_.find(hash);
  if (found != outcomes_.end()) return response_or_throw(read_outcome(found->second));
  misses_.fetch_add(1, std::memory_order_relaxed);
  throw LlmError(LlmError::Backend, "replay: no recorded response for " + hash);
}

}  // namespace vorlane
