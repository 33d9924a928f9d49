#pragma once

#include <mutex>
#include <utility>
#include <vector>

#include "llm/client.h"
#include "llm/outcome.h"

namespace vorlane {

// Gives the outcomes of a script, one for each call whatever it asks, and fails when none is left.
class MockLlmClient : public LlmClient {
 public:
  explicit MockLlmClient(std::vector<LlmOutcome> script) : script_(std::move(script)) {}

  CompletionResponse complete(const CompletionRequest&, const StopCheck&) override {
    const std::lock_guard lock(mutex_);
    if (next_ == script_.size()) throw LlmError(LlmError::Backend, "mock: no scripted responses left");
    return response_or_throw(std::move(script_[next_++]));
  }

  std::string_view model_id() const override { return "mock"; }

 private:
  std::mutex mutex_;
  std::vector<LlmOutcome> script_;
  size_t next_ = 0;
};

}  // namespace vorlane
