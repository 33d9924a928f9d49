#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "ai/graph/belief_graph.h"
#include "ai/run/budget.h"
#include "ai/run/config.h"
#include "ai/tools/registry.h"
#include "llm/client.h"

namespace vorlane {

struct AgentReport {
  TerminatedBy terminated_by;
  std::optional<AtomId> goal_id = {};     // nothing: the run ended before it had a plan
  std::optional<Text> final_answer = {};  // that of the goal's last task with one
  uint32_t tasks_done = 0;                // in the whole region
  bool chain_valid = false;               // likewise
};

// A model with its tools, over one region. It never changes: all that a run leaves lies in the region.
// Several threads may run it at once, if its model and its tools allow that.
class Agent {
 public:
  // The tools get `request_replan`, unless they have one of that name.
  Agent(std::shared_ptr<MemoryEngine> engine, std::string region, std::shared_ptr<LlmClient> llm,
        ToolRegistry tools = {}, AgentBudget budget = {}, AgentConfig config = {});

  // Plans, works through the tasks and judges the result, on the calling thread. The end of the budget is a
  // report like any other; every failure is thrown, and leaves the goal's status as it was.
  AgentReport run(Text prompt, const StopCheck& check = never_stop) const;

  // The caller's check, which must outlive the result, together with the database's cancellation flag.
  StopCheck with_cancellation(const StopCheck& check) const;

  const BeliefGraph& graph() const noexcept { return graph_; }
  LlmClient& llm() const noexcept { return *llm_; }
  const ToolRegistry& tools() const noexcept { return tools_; }
  const AgentBudget& budget() const noexcept { return budget_; }
  const AgentConfig& config() const noexcept { return config_; }

 private:
  const BeliefGraph graph_;
  const std::shared_ptr<LlmClient> llm_;
  ToolRegistry tools_;
  const AgentBudget budget_;
  const AgentConfig config_;
};

}  // namespace vorlane
