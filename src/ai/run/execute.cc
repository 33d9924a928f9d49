// The steps that work on a task: they ask the model, and run the tools that it calls.

#include <algorithm>

#include "ai/error.h"
#include "ai/graph/goals.h"
#include "ai/graph/notes.h"
#include "ai/graph/tasks.h"
#include "ai/private_text.h"
#include "ai/run/states.h"
#include "ai/run/tool_rules.h"

namespace vorlane {
namespace {

// What the tools of one turn may return together. All of it is kept, and is part of the next request.
constexpr size_t kMaxTurnBytes = 16 << 20;

// Whether more tasks are waiting than steps are left.
bool is_under_pressure(const AgentRun& run, const std::vector<StoredTask>& all) {
  return count_tasks(all, TaskStatus::Pending) > run.agent.budget().max_steps - run.meter.usage().steps;
}

// A task can be worked on without the goal, so one that cannot be read is only left out.
std::optional<Goal> find_goal(const AgentRun& run) {
  try {
    return get_goal(run.graph, run.anchors->goal);
  } catch (const Error&) {
    run.check();
    return std::nullopt;
  }
}

Text describe_task(const AgentRun& run, const Task& task) {
  PrivateText text;
  if (const std::optional<Goal> goal = find_goal(run)) text.append({"Goal: ", goal->prompt, "\n"});
  if (const uint64_t k = run.config.recall_context_k; k > 0) {
    const std::vector<AtomHit> hits =
        recall_relevant(run.graph, task.description, k, run.config.recall_context);
    if (!hits.empty()) text.append({"Relevant context:\n"});
    for (const AtomHit& hit : hits) text.append({"- ", hit.text, "\n"});
  }
  text.append({"Current subtask: ", task.description});
  return text.text();
}

AgentState take_turn(AgentRun& run, const Task& task, TaskTurn turn) {
  CompletionRequest request{.messages = {Message::user(describe_task(run, task))},
                            .tools = run.agent.tools().specs()};
  request.messages.insert(request.messages.end(), turn.conversation.begin(), turn.conversation.end());
  CompletionResponse response = call_provider(run, PromptId::Execute, std::move(request));
  Message reply = Message::assistant(std::move(response.content), std::move(response.tool_calls));
  if (reply.tool_calls.empty()) return ObserveState{std::move(turn), std::move(reply)};
  return DispatchToolsState{std::move(turn), std::move(reply)};
}

// A tool may have recalled from an encrypted region.
Text take_output(std::string output) {
  const Text text = Text::secret(output);
  OPENSSL_cleanse(output.data(), output.size());
  return text;
}

Message failure_result(const ToolCall& call, const ToolError& error) {
  return Message::tool_failure(call.id, PrivateText{"tool error: ", error.text()}.text());
}

// What may have had an effect is never tried again.
Message run_tool(AgentRun& run, const ToolCall& call) {
  const ToolRegistry& tools = run.agent.tools();
  const uint32_t attempts = has_effects(tools, call.name) ? 1 : run.config.max_tool_attempts;
  for (uint32_t attempt = 1;; ++attempt) {
    run.check_within_step();
    try {
      return Message::tool_result(call.id, take_output(tools.call(call, run.check)));
    } catch (const ToolError& error) {
      if (attempt >= attempts) return failure_result(call, error);
    }
  }
}

}  // namespace

AgentState step(AgentRun& run, SelectTaskState) {
  const std::vector<StoredTask> all = tasks(run.graph);
  if (is_under_pressure(run, all)) return ReflectState::budget_pressure();
  if (std::exchange(run.replan_requested, false)) return ReflectState::explicit_replan();

  const std::vector<StoredTask> ready = next_unblocked_tasks(run.graph);
  if (ready.empty()) {
    for (const auto& [id, task] : all)
      if (task.status == TaskStatus::Failed) return ReflectState::task_failed(id);
    return ConvergeState();
  }
  const auto& [id, task] = ready.front();
  AgentState next = take_turn(run, task, {id});
  set_task_status(run.graph, id, TaskStatus::InProgress);
  return next;
}

AgentState step(AgentRun& run, ContinueTaskState state) {
  if (is_under_pressure(run, tasks(run.graph))) return ReflectState::budget_pressure();
  const std::optional<Task> task = get_task(run.graph, state.turn.task);
  if (!task) throw AgentError("reason: task vanished");
  return take_turn(run, *task, std::move(state.turn));
}

// What the constraints forbid is not run: a judgement afterwards could not undo it.
AgentState step(AgentRun& run, DispatchToolsState state) {
  const ToolRegistry& tools = run.agent.tools();
  const ToolRules rules(tools, load_goal(run).constraints);
  std::vector<Message> results;
  size_t bytes = 0;
  for (const ToolCall& call : state.reply.tool_calls) {
    const auto refuse = [&](std::string_view reason) {
      return failure_result(call, ToolError::failed(call.name, reason));
    };
    if (bytes > kMaxTurnBytes)
      results.push_back(refuse("the tools have returned too much in this turn"));
    else if (tools.contains(call.name) && !rules.allows(call.name))
      results.push_back(refuse("not allowed by the goal's constraints"));
    else
      results.push_back(run_tool(run, call));
    bytes += results.back().content.size();
  }
  return ObserveState{std::move(state.turn), std::move(state.reply), std::move(results)};
}

}  // namespace vorlane
