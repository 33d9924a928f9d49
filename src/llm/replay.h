#pragma once

#include <atomic>
#include <string>
#include <unordered_map>
#include <vector>

#include "llm/client.h"

namespace vorlane {

struct RecordedCall {
  std::string request_hash;
  JsonValue outcome;  // as `outcome_json` writes it
};

// Answers, and fails, as a model did in a recorded run, without asking it.
class ReplayClient : public LlmClient {
 public:
  // A request that was made several times gets its outcomes in their order, and then the last one for good.
  ReplayClient(std::string model_id, std::vector<RecordedCall> calls);

  CompletionResponse complete(const CompletionRequest& request, const StopCheck& check) override;
  std::string_view model_id() const override { return model_id_; }
  uint64_t count_tokens(std::span<const Message>) const override { return 0; }

  // How often it was asked what nobody recorded. A faithful replay has none.
  uint32_t replay_misses() const noexcept { return misses_.load(std::memory_order_relaxed); }

 private:
  struct Recorded {
    std::vector<JsonValue> outcomes;  // at least one
    std::atomic<size_t> next = 0;
  };

  const std::string model_id_;
  std::unordered_map<std::string, Recorded> recorded_;  // by the hash of the request
  std::atomic<uint32_t> misses_ = 0;
};

}  // namespace vorlane
