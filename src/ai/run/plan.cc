#include "ai/run/plan.h"

#include "ai/error.h"
#include "ai/graph/error.h"
#include "ai/graph/goals.h"
#include "ai/graph/notes.h"
#include "ai/graph/payload.h"
#include "ai/graph/self_model.h"
#include "ai/graph/tasks.h"
#include "ai/run/states.h"
#include "json/members.h"
#include "json/read.h"
#include "mem/atoms/live_atoms.h"
#include "mem/error.h"

namespace vorlane {
namespace {

constexpr std::string_view kSubmitPlan = "submit_plan";
constexpr std::string_view kIdentity = "vorlane-agent";
constexpr float kReflectionConfidence = 0.5F;

ToolSpec submit_plan_spec() {
  static const JsonValue schema = *read_json(R"({
    "type": "object",
    "properties": {
      "goal": {"type": "object", "properties": {
        "prompt": {"type": "string"},
        "acceptance_criteria": {"type": "array", "items": {"type": "string"}},
        "constraints": {"type": "array", "items": {"type": "string"}}}},
      "tasks": {"type": "array", "items": {"type": "object", "properties": {
        "description": {"type": "string"},
        "deps": {"type": "array", "items": {"type": "integer"}}}}}},
    "required": ["goal", "tasks"]})");
  return {kSubmitPlan, "Submit the goal and the ordered subtasks.", schema};
}

JsonValue unquoted_member(const JsonValue& object, std::string_view key) {
  const JsonValue& member = member_or_null(object, key);
  if (member.kind() != JsonValue::String) return member;
  auto parsed = read_secret_json(member.string());
  return parsed ? *std::move(parsed) : member;
}

JsonArray unquoted_array(const JsonValue& object, std::string_view key) {
  JsonValue member = unquoted_member(object, key);
  return member.kind() == JsonValue::Array ? std::move(member.array()) : JsonArray();
}

std::vector<Text> planned_texts(const JsonValue& goal, std::string_view key) {
  std::vector<Text> texts = strings_among(goal, key);
  for (Text& text : texts) text = without_nul(text);
  return texts;
}

AgentRun::Anchors store_anchors(const BeliefGraph& graph, const Goal& goal) {
  const AtomId goal_id = add_goal(graph, goal);
  return {goal_id, set_self_model(graph, {kIdentity, goal_id})};
}

AgentState store_tasks(AgentRun& run, const std::vector<PlannedTask>& planned) {
  // Once they were stored, nobody could read the tasks of this region again.
  if (planned.size() > kMaxTasks) throw GraphError(GraphError::TooManyAtoms, kMaxTasks, record_kind::kTask);
  std::vector<AtomId> ids;
  try {
    for (const PlannedTask& task : planned) {
      run.check_within_step();
      std::vector<AtomId> deps;
      for (const size_t position : task.deps) deps.push_back(ids[position]);
      ids.push_back(add_task(run.graph, {task.description}, sorted_unique_ids(deps), run.anchors->goal));
    }
  } catch (const MemError& error) {
    if (error.kind() != MemError::LinkCycle) throw;
    return ReflectState::explicit_replan();
  }
  return SelectTaskState();
}

// Tasks that this run did not plan are another one's, which may be at work on them now. It would miss those
// that this run takes, and this run knows neither their goal nor its constraints.
AgentState refuse_tasks_of_others(const std::vector<StoredTask>& all) {
  if (count_tasks(all, TaskStatus::Pending) > 0) throw AgentError("observe before goal");
  return DoneState{TerminatedBy::Incomplete};
}

// Somebody else may have done tasks while the model was asked.
AgentState finish_without_plan(const AgentRun& run) {
  if (count_tasks(tasks(run.graph), TaskStatus::Done) > 0) return ConvergeState();
  return DoneState{TerminatedBy::Incomplete};
}

}  // namespace

Goal read_planned_goal(const JsonValue& plan) {
  if (plan.find("goal") == nullptr) throw AgentError("plan missing 'goal'");
  const JsonValue goal = unquoted_member(plan, "goal");
  return {.prompt = without_nul(string_or_empty(goal, "prompt")),
          .acceptance_criteria = planned_texts(goal, "acceptance_criteria"),
          .constraints = planned_texts(goal, "constraints")};
}

std::vector<PlannedTask> read_planned_tasks(const JsonValue& plan) {
  std::vector<PlannedTask> planned;
  for (const JsonValue& element : unquoted_array(plan, "tasks")) {
    const std::optional<Text> description = find_string(element, "description");
    if (!description) continue;
    PlannedTask task{without_nul(*description)};
    for (const JsonValue& dependency : unquoted_array(element, "deps"))
      if (const auto position = dependency.integer<size_t>(); position && *position < planned.size())
        task.deps.push_back(*position);
    planned.push_back(std::move(task));
  }
  return planned;
}

AgentState step(AgentRun& run, PlanState) {
  if (const std::vector<StoredTask> all = tasks(run.graph); !all.empty())
    return run.anchors ? SelectTaskState() : refuse_tasks_of_others(all);
  // An earlier run has ended before it had tasks, and this one could not store its anchors.
  if (!run.anchors && current_self_model_id(run.graph)) throw GraphError(GraphError::SelfModelExists);
  const CompletionResponse reply =
      call_provider(run, PromptId::Planner, request_call_of(submit_plan_spec(), run.prompt));
  const JsonValue* plan = find_arguments(reply.tool_calls, kSubmitPlan);
  if (plan == nullptr) return finish_without_plan(run);
  if (!run.anchors) run.anchors = store_anchors(run.graph, read_planned_goal(*plan));
  const std::vector<PlannedTask> planned = read_planned_tasks(*plan);
  return planned.empty() ? finish_without_plan(run) : store_tasks(run, planned);
}

AgentState step(AgentRun& run, ReflectState state) {
  const CompletionResponse reply = call_provider(
      run, PromptId::Reflect,
      {.messages = {Message::user("Situation: " + state.reason + ". How should the plan adapt?")}});
  add_reflection(run.graph, {without_nul(reply.content), kReflectionConfidence}, run.anchors->goal);
  if (!run.take_replan()) return DoneState{TerminatedBy::Incomplete};
  for (const auto& [id, task] : tasks(run.graph))
    if (task.status == TaskStatus::InProgress || task.status == TaskStatus::Failed)
      set_task_status(run.graph, id, TaskStatus::Pending);
  return PlanState();
}

}  // namespace vorlane
