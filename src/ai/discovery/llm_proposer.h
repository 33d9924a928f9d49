#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "ai/discovery/proposal.h"

namespace vorlane {

// Asks the agent's model for candidates, once in each operation.
class LlmProposer final : public ProposalOperator {
 public:
  struct Options {
    float temperature = 0.9F;
    std::optional<uint32_t> max_tokens = {};
    JsonValue artifact_schema = JsonObject{{"type", "object"}};
    bool plain_json = false;  // the candidates are the text of the answer, instead of calls of a tool
  };

  explicit LlmProposer(Options options) : options_(std::move(options)) {}

  std::vector<JsonValue> propose(const ProposalContext& context, BudgetedCompleter& completer) override;
  std::vector<JsonValue> repair(const ProposalContext& context, const RejectedCandidate& rejected,
                                BudgetedCompleter& completer) override;

 private:
  CompletionRequest make_request(const ProposalContext& context, Text question) const;

  const Options options_;
};

// The arguments of its tool calls. Without any, what the first array or object in its text holds.
std::vector<JsonValue> read_candidates(const CompletionResponse& response);

}  // namespace vorlane
