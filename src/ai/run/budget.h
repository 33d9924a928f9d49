#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string_view>

#include "base/error.h"
#include "llm/outcome.h"

namespace vorlane {

// Each cap is reached when its counter equals it.
struct AgentBudget {
  uint32_t max_steps = 50;
  uint64_t max_tokens = 1'000'000;
  uint64_t max_wall_secs = 600;
  std::optional<double> max_cost_usd = {};  // one that is negative or not finite ends every run at once
  uint32_t max_proposals = 100'000;
  uint32_t max_checker_calls = 1'000'000;
};

struct RunUsage {
  std::optional<uint64_t> tokens = 0;    // nothing, from the first call on that did not report them
  std::optional<double> cost_usd = 0.0;  // likewise
  uint64_t wall_secs = 0;
  uint32_t steps = 0;
  uint32_t proposals = 0;
  uint32_t checker_calls = 0;
};

enum class BudgetCap : uint8_t { Steps, Tokens, Wall, Cost, Proposals, CheckerCalls };

// How a run has ended.
struct TerminatedBy {
  enum Kind : uint8_t {
    Success,
    Incomplete,
    DriftExceeded,
    BudgetExceeded,
    TokenUsageUnavailable,
    CostUsageUnavailable,
    InvalidCostLimit,
  };

  Kind kind;
  std::optional<BudgetCap> cap = {};  // of `BudgetExceeded`

  bool operator==(const TerminatedBy&) const = default;
};

// The words of reports, such as "checker_calls" and "drift_exceeded".
std::string_view to_string(BudgetCap cap);
std::string_view to_string(TerminatedBy::Kind kind);

// How the budget ends a run with this usage, if it does: before a step, and before and after a call to the
// model. The second leaves out what a call does not count.
std::optional<TerminatedBy> check_run_budget(const AgentBudget& budget, const RunUsage& usage);
std::optional<TerminatedBy> check_call_budget(const AgentBudget& budget, const RunUsage& usage);

// What a call has cost, if that is known.
std::optional<double> cost_of(const LlmOutcome& outcome);

void charge_llm_call(RunUsage& usage, const LlmOutcome& outcome);

// The budget has ended within a step. It never leaves a run, which ends with a report instead.
class BudgetError : public Error {
 public:
  explicit BudgetError(TerminatedBy ending);

  TerminatedBy ending() const noexcept { return ending_; }

 private:
  TerminatedBy ending_;
};

// What one run has used of its budget since this was made. A copy counts on by itself.
class RunMeter {
 public:
  explicit RunMeter(const AgentBudget& budget) noexcept : budget_(budget) {}

  RunUsage& usage() noexcept { return usage_; }
  const RunUsage& usage() const noexcept { return usage_; }

  // All look at the clock first. The last two throw a BudgetError.
  std::optional<TerminatedBy> find_ending();
  void check_call();
  void check_wall();

 private:
  using Clock = std::chrono::steady_clock;

  void update_wall();

  AgentBudget budget_;
  RunUsage usage_;
  Clock::time_point start_ = Clock::now();
};

}  // namespace vorlane
