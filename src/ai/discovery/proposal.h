#pragma once

#include <span>
#include <vector>

#include "ai/graph/records.h"
#include "ai/run/llm_calls.h"

namespace vorlane {

// Where the candidates of a search come from. A candidate, or artifact, is any JSON value.

// One of the best artifacts that a region has.
struct Elite {
  AtomId atom_id;
  JsonValue artifact;  // null where the atom's text is no JSON
  double score;
};

struct ProposalContext {
  const Goal& goal;
  std::vector<Elite> elites;  // the best first
  const PromptProvenance& system;
};

struct RejectedCandidate {
  JsonValue artifact;
  Text reason;  // the checker's
};

// The way of an operator to the agent's model, for the length of one of its calls and on that thread. It
// keeps within what the run has left, and keeps the calls for the run to charge and record.
class BudgetedCompleter {
 public:
  BudgetedCompleter(LlmClient& client, const RunMeter& meter, const StopCheck& check)
      : client_(client), meter_(meter), check_(check) {}

  // Throws the model's LlmError, or a ProposeError when the budget has ended before the call or with it.
  CompletionResponse complete(CompletionRequest request) {
    check_budget();
    calls_.push_back(call_llm(client_, std::move(request), check_));
    charge_llm_call(meter_.usage(), calls_.back().outcome);
    CompletionResponse response = response_or_throw(calls_.back().outcome);
    check_budget();
    return response;
  }

  std::span<const LlmCallRecord> calls() const noexcept { return calls_; }

 private:
  void check_budget() {
    try {
      meter_.check_call();
    } catch (const BudgetError& error) {
      throw ProposeError(error.what());
    }
  }

  LlmClient& client_;
  RunMeter meter_;
  const StopCheck& check_;
  std::vector<LlmCallRecord> calls_;
};

// Configurations share it, and the thread of a search calls it. It fails with a ProposeError or an LlmError.
class ProposalOperator {
 public:
  virtual ~ProposalOperator() = default;

  virtual std::vector<JsonValue> propose(const ProposalContext& context, BudgetedCompleter& completer) = 0;
  virtual std::vector<JsonValue> repair(const ProposalContext& context, const RejectedCandidate& rejected,
                                        BudgetedCompleter& completer) = 0;
};

}  // namespace vorlane
