#include "python/agent/agent.h"

#include <fmt/core.h>

#include "python/agent/client.h"
#include "python/agent/config.h"
#include "python/agent/discovery.h"
#include "python/agent/graph.h"
#include "python/agent/lost_traces.h"
#include "python/agent/tools.h"
#include "python/binding/stop_check.h"
#include "python/json.h"
#include "python/memory/memory.h"

namespace vorlane {
namespace {

// The registry is emptied last, when nothing can refuse the call any more.
AgentHandle make_agent(Memory memory, std::string region, PyObject* llm,
                       std::optional<Reference<ToolRegistry>> tools, std::optional<AgentBudget> budget,
                       std::optional<AgentConfig> config) {
  std::shared_ptr<LlmClient> client = llm_client_from_python(llm);
  ToolRegistry taken = tools ? std::exchange(*tools->hold_alone(), {}) : ToolRegistry();
  return {EngineRef(std::make_shared<const Agent>(memory.shared(), std::move(region), std::move(client),
                                                  std::move(taken), budget.value_or(AgentBudget()),
                                                  config.value_or(AgentConfig())))};
}

GraphHandle graph(const AgentHandle& agent) {
  return {agent->graph().share_engine(), agent->graph().region()};
}

template <class Work>
auto let_work(const AgentHandle& agent, Work work) {
  try {
    return agent.run(work);
  } catch (const AgentError& error) {
    if (error.lost_traces() == nullptr) throw;
    raise_with_lost_traces(error);
  }
}

AgentReport run(const AgentHandle& handle, Text prompt) {
  return let_work(handle, [&](const Agent& agent) { return agent.run(prompt, check_signals); });
}

DiscoveryReport discover(const AgentHandle& handle, DiscoveryGoal goal) {
  return let_work(handle, [&](const Agent& agent) { return run_discovery(agent, goal, check_signals); });
}

template <class Report>
std::string_view ending_word(const Report& report) {
  return to_string(report.terminated_by.kind);
}

template <class Report>
std::optional<std::string_view> cap_word(const Report& report) {
  const std::optional<BudgetCap> cap = report.terminated_by.cap;
  return cap ? std::optional(to_string(*cap)) : std::nullopt;
}

template <class Report>
PropertyDefinition define_terminated_by() {
  return define_property<&ending_word<Report>>(
      "terminated_by", "Completion, drift, cap, unavailable-usage, or invalid-cost-limit status.");
}

template <class Report>
PropertyDefinition define_budget_exceeded() {
  return define_property<&cap_word<Report>>(
      "budget_exceeded", "The cap that fired if `terminated_by == budget_exceeded`, else `None`.");
}

std::string show(const AgentReport& report) {
  return fmt::format("AgentReport(terminated_by={}, tasks_done={}, chain_valid={})", ending_word(report),
                     report.tasks_done, report.chain_valid);
}

}  // namespace

ClassDefinition describe_agent() {
  return {.name = "Agent",
          .doc = "A single-agent cognition runtime over one memory region.",
          .methods = {define_method<graph>(
                          "graph($self)",
                          "A read/write view of the agent's belief graph (inspect goals/tasks/audit\n"
                          "chain after a run)."),
                      define_method<run>(
                          "run($self, prompt)",
                          "Run the cognition loop on `prompt` to a terminal state. Releases the GIL\n"
                          "during the run (a Python LLM callback re-acquires it when invoked)."),
                      define_method<discover>(
                          "run_discovery($self, goal)",
                          "Run a discovery search. Requires `config.proposal_operator` and an attested\n"
                          "`config.verifier` (the sole authority that gates minting).")},
          .constructor = define_constructor<make_agent>(
              "Agent(memory, region, llm, *, tools=None, budget=None, config=None)")};
}

ClassDefinition describe_agent_report() {
  return {.name = "AgentReport",
          .doc = "The outcome of `Agent.run`.",
          .properties = {define_field<&AgentReport::goal_id>("goal_id"),
                         define_field<&AgentReport::final_answer>("final_answer"),
                         define_field<&AgentReport::tasks_done>("tasks_done"),
                         define_terminated_by<AgentReport>(), define_budget_exceeded<AgentReport>(),
                         define_field<&AgentReport::chain_valid>("chain_valid")},
          .repr = BoundMethod<show>::repr};
}

ClassDefinition describe_discovery_report() {
  using Report = DiscoveryReport;
  return {.name = "DiscoveryReport",
          .doc = "The outcome of `Agent.run_discovery`.",
          .properties = {define_field<&Report::best_score>("best_score"),
                         define_field<&Report::best_artifact>("best_artifact"),
                         define_field<&Report::verified>("verified"), define_field<&Report::minted>("minted"),
                         define_field<&Report::proposals>("proposals"),
                         define_field<&Report::checker_calls>("checker_calls"),
                         define_field<&Report::best_valid_score>("best_valid_score"),
                         define_field<&Report::valid_candidates>("valid_candidates"),
                         define_field<&Report::sample_reject_reason>("sample_reject_reason"),
                         define_field<&Report::barren_rounds>("barren_rounds"),
                         define_field<&Report::cross_check_failures>("cross_check_failures"),
                         define_terminated_by<Report>(), define_budget_exceeded<Report>(),
                         define_field<&Report::chain_valid>("chain_valid")}};
}

}  // namespace vorlane
