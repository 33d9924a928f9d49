#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "base/error.h"

namespace vorlane {

struct LostTraces;

// A run cannot go on. Failures of the graph, the memory engine and the model pass through it as they are.
class AgentError : public Error {
 public:
  explicit AgentError(std::string_view text) : Error("agent: " + std::string(text)) {}
  AgentError(const std::string& message, std::shared_ptr<const LostTraces> lost)
      : Error(message), lost_(std::move(lost)) {}

  // Null unless calls to the model could not be recorded.
  const LostTraces* lost_traces() const noexcept { return lost_.get(); }

 private:
  std::shared_ptr<const LostTraces> lost_;
};

// A proposal operator has failed, or the budget has refused its call to the model.
class ProposeError : public Error {
 public:
  explicit ProposeError(std::string_view text) : Error("proposal operator failed: " + std::string(text)) {}
};

}  // namespace vorlane
