#include "llm/replay.h"

#include <algorithm>

#include "llm/outcome.h"
#include "llm/request_hash.h"

namespace vorlane {

ReplayClient::ReplayClient(std::string model_id, std::vector<RecordedCall> calls)
    : model_id_(std::move(model_id)), recorded_(calls.size()) {
  for (RecordedCall& call : calls)
    recorded_[std::move(call.request_hash)].outcomes.push_back(std::move(call.outcome));
}

CompletionResponse ReplayClient::complete(const CompletionRequest& request, const StopCheck&) {
  const std::string hash = request_hash(model_id_, request);
  if (const auto found = recorded_.find(hash); found != recorded_.end()) {
    auto& [outcomes, next] = found->second;
    return response_or_throw(read_outcome(outcomes[std::min(next++, outcomes.size() - 1)]));
  }
  misses_.fetch_add(1, std::memory_order_relaxed);
  throw LlmError(LlmError::Backend, "replay: no recorded response for " + hash);
}

}  // namespace vorlane
