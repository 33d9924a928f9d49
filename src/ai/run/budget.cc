#include "ai/run/budget.h"

#include <initializer_list>
#include <string>

namespace vorlane {
namespace {

using Ending = std::optional<TerminatedBy>;

struct CapNames {
  std::string_view in_reports;
  std::string_view in_messages;
};

// In the order of BudgetCap.
constexpr CapNames kCapNames[] = {{"steps", "Steps"},         {"tokens", "Tokens"},
                                  {"wall", "Wall"},           {"cost", "Cost"},
                                  {"proposals", "Proposals"}, {"checker_calls", "CheckerCalls"}};

template <class Number>
Ending test_cap(Number used, Number limit, BudgetCap cap) {
  if (used < limit) return std::nullopt;
  return TerminatedBy{TerminatedBy::BudgetExceeded, cap};
}

Ending test_cost_limit(const AgentBudget& budget) {
  if (!budget.max_cost_usd || is_valid_cost(*budget.max_cost_usd)) return std::nullopt;
  return TerminatedBy{TerminatedBy::InvalidCostLimit};
}

Ending test_tokens(const AgentBudget& budget, const RunUsage& usage) {
  if (!usage.tokens) return TerminatedBy{TerminatedBy::TokenUsageUnavailable};
  return test_cap(*usage.tokens, budget.max_tokens, BudgetCap::Tokens);
}

Ending test_cost(const AgentBudget& budget, const RunUsage& usage) {
  if (!budget.max_cost_usd) return std::nullopt;
  if (!usage.cost_usd) return TerminatedBy{TerminatedBy::CostUsageUnavailable};
  return test_cap(*usage.cost_usd, *budget.max_cost_usd, BudgetCap::Cost);
}

Ending test_wall(const AgentBudget& budget, const RunUsage& usage) {
  return test_cap(usage.wall_secs, budget.max_wall_secs, BudgetCap::Wall);
}

Ending first_of(std::initializer_list<Ending> endings) {
  for (const Ending& ending : endings)
    if (ending) return ending;
  return std::nullopt;
}

std::optional<uint64_t> tokens_of(const LlmOutcome& outcome) {
  if (const auto* failure = std::get_if<LlmError>(&outcome))
    return failure->may_have_cost() ? std::nullopt : std::optional<uint64_t>(0);
  const std::optional<Usage>& usage = std::get<CompletionResponse>(outcome).usage;
  if (!usage) return std::nullopt;
  return uint64_t{usage->input_tokens} + usage->output_tokens;
}

std::string budget_message(TerminatedBy ending) {
  if (ending.cap)
    return "budget exceeded: " + std::string(kCapNames[static_cast<size_t>(*ending.cap)].in_messages);
  if (ending.kind == TerminatedBy::TokenUsageUnavailable)
    return "token usage is unavailable; the token budget cannot be checked";
  if (ending.kind == TerminatedBy::CostUsageUnavailable)
    return "cost is unavailable; the cost budget cannot be checked";
  return "max_cost_usd must be finite and nonnegative";
}

}  // namespace

std::string_view to_string(BudgetCap cap) { return kCapNames[static_cast<size_t>(cap)].in_reports; }

std::string_view to_string(TerminatedBy::Kind kind) {
  constexpr std::string_view kWords[] = {"success",
                                         "incomplete",
                                         "drift_exceeded",
                                         "budget_exceeded",
                                         "token_usage_unavailable",
                                         "cost_usage_unavailable",
                                         "invalid_cost_limit"};
  return kWords[kind];
}

Ending check_run_budget(const AgentBudget& budget, const RunUsage& usage) {
  return first_of({test_cost_limit(budget), test_cap(usage.steps, budget.max_steps, BudgetCap::Steps),
                   test_tokens(budget, usage), test_wall(budget, usage), test_cost(budget, usage),
                   test_cap(usage.proposals, budget.max_proposals, BudgetCap::Proposals),
                   test_cap(usage.checker_calls, budget.max_checker_calls, BudgetCap::CheckerCalls)});
}

Ending check_call_budget(const AgentBudget& budget, const RunUsage& usage) {
  return first_of({test_cost_limit(budget), test_tokens(budget, usage), test_cost(budget, usage),
                   test_wall(budget, usage)});
}

std::optional<double> cost_of(const LlmOutcome& outcome) {
  if (const auto* failure = std::get_if<LlmError>(&outcome))
    return failure->may_have_cost() ? std::nullopt : std::optional(0.0);
  const std::optional<Usage>& usage = std::get<CompletionResponse>(outcome).usage;
  if (!usage || !usage->cost_usd || !is_valid_cost(*usage->cost_usd)) return std::nullopt;
  return usage->cost_usd;
}

void charge_llm_call(RunUsage& usage, const LlmOutcome& outcome) {
  const std::optional<uint64_t> tokens = tokens_of(outcome);
  if (!usage.tokens || !tokens || __builtin_add_overflow(*usage.tokens, *tokens, &*usage.tokens))
    usage.tokens.reset();

  const std::optional<double> cost = cost_of(outcome);
  if (usage.cost_usd && cost && is_valid_cost(*usage.cost_usd + *cost))
    *usage.cost_usd += *cost;
  else
    usage.cost_usd.reset();
}

BudgetError::BudgetError(TerminatedBy ending) : Error(budget_message(ending)), ending_(ending) {}

Ending RunMeter::find_ending() {
  update_wall();
  return check_run_budget(budget_, usage_);
}

void RunMeter::check_call() {
  update_wall();
  if (const Ending ending = check_call_budget(budget_, usage_)) throw BudgetError(*ending);
}

void RunMeter::check_wall() {
  update_wall();
  if (const Ending ending = test_wall(budget_, usage_)) throw BudgetError(*ending);
}

void RunMeter::update_wall() {
  usage_.wall_secs = std::chrono::duration_cast<std::chrono::seconds>(Clock::now() - start_).count();
}

}  // namespace vorlane
