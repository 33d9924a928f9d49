#include "ai/run/agent.h"

#include "ai/graph/chain.h"
#include "ai/graph/goals.h"
#include "ai/graph/tasks.h"
#include "ai/run/states.h"
#include "mem/engine.h"
#include "mem/region/region_view.h"

namespace vorlane {
namespace {

// Work that is done may still be accepted when the budget has no step left.
TerminatedBy drive(AgentRun& run) {
  AgentState state = PlanState();
  while (!std::holds_alternative<DoneState>(state)) {
    run.check();
    if (!std::holds_alternative<ConvergeState>(state))
      if (const std::optional<TerminatedBy> ending = run.meter.find_ending()) return *ending;
    try {
      state = std::visit([&](auto& current) { return step(run, std::move(current)); }, state);
    } catch (const BudgetError& error) {
      state = DoneState{error.ending()};
    }
    ++run.meter.usage().steps;
  }
  return std::get<DoneState>(state).ending;
}

// A goal that was accepted has its status already.
void settle_goal(const BeliefGraph& graph, AtomId goal, TerminatedBy ending) {
  if (ending.kind == TerminatedBy::Success) return;
  set_goal_status(graph, goal,
                  ending.kind == TerminatedBy::DriftExceeded ? GoalStatus::Abandoned : GoalStatus::Active);
}

std::optional<Text> last_answer(const BeliefGraph& graph, AtomId goal) {
  std::optional<Text> answer;
  for (const Evidence& evidence : evidence_for_goal(graph, goal))
    if (evidence.source == kAnswerSource) answer = evidence.content;
  return answer;
}

}  // namespace

Agent::Agent(std::shared_ptr<MemoryEngine> engine, std::string region, std::shared_ptr<LlmClient> llm,
             ToolRegistry tools, AgentBudget budget, AgentConfig config)
    : graph_(std::move(engine), std::move(region)),
      llm_(std::move(llm)),
      tools_(std::move(tools)),
      budget_(budget),
      config_(std::move(config)) {
  if (!tools_.contains(kRequestReplan)) tools_.add(make_request_replan_tool());
}

AgentReport Agent::run(Text prompt, const StopCheck& check) const {
  AgentRun run{*this, graph_, config_, std::move(prompt), with_cancellation(check), RunMeter(budget_)};
  AgentReport report{drive(run)};
  if (run.anchors) {
    report.goal_id = run.anchors->goal;
    settle_goal(graph_, *report.goal_id, report.terminated_by);
    report.final_answer = last_answer(graph_, *report.goal_id);
  }
  report.tasks_done = count_tasks(tasks(graph_), TaskStatus::Done);
  report.chain_valid = verify_chain(graph_).valid();
  return report;
}

StopCheck Agent::with_cancellation(const StopCheck& check) const {
  return [this, &check] {
    check_cancelled(graph_.engine().database());
    check();
  };
}

}  // namespace vorlane
