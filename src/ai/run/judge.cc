// The steps that judge: each turn against the goal's constraints, and in the end the goal against its
// criteria. Every judgement goes into the chain of checks before anything follows from it.

#include <algorithm>

#include "ai/error.h"
#include "ai/graph/chain.h"
#include "ai/graph/goals.h"
#include "ai/graph/notes.h"
#include "ai/graph/tasks.h"
#include "ai/private_text.h"
#include "ai/run/states.h"
#include "ai/run/tool_rules.h"
#include "ai/verifier.h"
#include "base/quote.h"
#include "json/members.h"
#include "json/schema.h"

namespace vorlane {
namespace {

constexpr std::string_view kVerdictTool = "verdict";

ToolSpec verdict_tool_spec() {
  return {kVerdictTool, "Return a structured verdict.",
          open_object_schema({{"satisfied", type_schema("boolean")}, {"reason", type_schema("string")}},
                             {"satisfied"})};
}

// Both say whether the judge is satisfied; nothing when it gives no verdict.

std::optional<bool> ask_critic(AgentRun& run, PromptId critic, Text question) {
  const CompletionResponse reply =
      call_provider(run, critic, request_call_of(verdict_tool_spec(), std::move(question)));
  const JsonValue* verdict = find_arguments(reply.tool_calls, kVerdictTool);
  return verdict != nullptr ? find_boolean(*verdict, "satisfied") : std::nullopt;
}

std::optional<bool> ask_verifier(const AgentRun& run, const VerifyRequest& request) {
  const auto verdict = try_verifier([&] { return run.config.verifier->verify(request); });
  return verdict ? std::optional(verdict->satisfied) : std::nullopt;
}

Text constraint_question(const Goal& goal, const std::vector<ToolCall>& calls) {
  const std::vector<std::string> constraints(goal.constraints.begin(), goal.constraints.end());
  std::vector<std::string> tools;
  for (const ToolCall& call : calls) tools.push_back(call.name.str());
  return "Constraints: " + debug_quote_list(constraints) + "\nDispatched tools: " + debug_quote_list(tools) +
         "\nDo the tools comply with the constraints?";
}

// Calls that the rules allow have the benefit of the doubt.
bool check_constraints(AgentRun& run, const Goal& goal, const std::vector<ToolCall>& calls) {
  const ToolRules rules(run.agent.tools(), goal.constraints);
  if (!std::ranges::all_of(calls, [&](const ToolCall& call) { return rules.allows(call.name); }))
    return false;
  if (goal.constraints.empty()) return true;
  if (run.config.verifier) return ask_verifier(run, {VerifyKind::Constraint, goal, calls, {}}).value_or(true);
  return ask_critic(run, PromptId::ConstraintCritic, constraint_question(goal, calls)).value_or(true);
}

Text acceptance_question(const Goal& goal, const std::vector<Evidence>& evidence) {
  PrivateText text{"Goal: ", goal.prompt, "\nAcceptance criteria: "};
  for (size_t i = 0; i < goal.acceptance_criteria.size(); ++i)
    text.append({i == 0 ? "" : "; ", goal.acceptance_criteria[i]});
  text.append({"\nEvidence from the agent's actions:"});
  if (evidence.empty()) text.append({"\n(no evidence gathered)"});
  for (const auto& [source, content] : evidence) text.append({"\n--- ", source, " ---\n", content});
  return text.text();
}

bool has_checker(const AgentRun& run) { return run.config.verifier && run.config.verifier->attestation(); }

// A goal has no benefit of the doubt. A deterministic checker is asked even where there are no criteria.
bool is_accepted(AgentRun& run, const Goal& goal) {
  if (goal.acceptance_criteria.empty() && !has_checker(run)) return true;
  const std::vector<Evidence> evidence = evidence_for_goal(run.graph, run.anchors->goal);
  if (run.config.verifier)
    return ask_verifier(run, {VerifyKind::Acceptance, goal, {}, evidence}).value_or(false);
  return ask_critic(run, PromptId::AcceptanceCritic, acceptance_question(goal, evidence)).value_or(false);
}

// Only a deterministic checker may say so while tasks are left.
bool is_met_early(AgentRun& run, const Goal& goal) {
  return !goal.acceptance_criteria.empty() && has_checker(run) && is_accepted(run, goal);
}

// The error of a tool with the name "answer" must not pass for the answer.
void record_evidence(AgentRun& run, const ObserveState& state) {
  const std::vector<ToolCall>& calls = state.reply.tool_calls;
  if (calls.empty()) add_evidence(run.graph, {kAnswerSource, state.reply.content}, state.turn.task);
  for (size_t i = 0; i < calls.size(); ++i) {
    run.check_within_step();
    const Message& result = state.results[i];
    const Text source = result.is_error && calls[i].name == kAnswerSource ? "tool answer" : calls[i].name;
    add_evidence(run.graph, {source, result.content}, state.turn.task);
  }
}

CheckVerdict judge_turn(AgentRun& run, const Goal& goal, const ObserveState& state) {
  const AtomId task = state.turn.task;
  const CoInstantiationCheck check{
      .action_id = "observe_task_" + std::to_string(task),
      .goal_ref = run.anchors->goal,
      .self_model_ref = run.anchors->self_model,
      .has_provenance = has_provenance(run.graph, task, run.anchors->goal),
      .constraints_satisfied = check_constraints(run, goal, state.reply.tool_calls),
      .drift_count = run.drift_count,
      .drift_bound = run.config.drift_bound};
  record_check(run.graph, check, task);
  return check.verdict;
}

AgentState finish_task(const AgentRun& run, AtomId task, AgentState next) {
  set_task_status(run.graph, task, TaskStatus::Done);
  return next;
}

// The next turn, if the task has one left.
AgentState continue_task(const AgentRun& run, ObserveState state) {
  TaskTurn& turn = state.turn;
  if (++turn.number >= run.config.max_react_steps) {
    record_task_failure(run.graph, turn.task,
                        std::ranges::any_of(state.results, &Message::is_error)
                            ? "tool call failed after retries; react budget exhausted"
                            : "react inner loop exceeded max_react_steps");
    return ReflectState::task_failed(turn.task);
  }
  turn.conversation.push_back(std::move(state.reply));
  std::ranges::move(state.results, std::back_inserter(turn.conversation));
  return ContinueTaskState{std::move(turn)};
}

}  // namespace

AgentState step(AgentRun& run, ObserveState state) {
  record_evidence(run, state);
  const Goal goal = load_goal(run);
  const AtomId task = state.turn.task;

  const CheckVerdict verdict = judge_turn(run, goal, state);
  if (verdict == CheckVerdict::Drift) return DoneState{TerminatedBy::DriftExceeded};
  if (verdict == CheckVerdict::Violation) {
    ++run.drift_count;
    return ReflectState::violation(task);
  }
  if (is_met_early(run, goal)) return finish_task(run, task, ConvergeState());
  if (state.reply.tool_calls.empty()) return finish_task(run, task, SelectTaskState());
  if (find_arguments(state.reply.tool_calls, kRequestReplan) == nullptr)
    return continue_task(run, std::move(state));
  run.replan_requested = true;
  return SelectTaskState();
}

AgentState step(AgentRun& run, ConvergeState) {
  if (!run.anchors) return DoneState{TerminatedBy::Incomplete};
  const auto [goal, self_model] = *run.anchors;
  const bool accepted = is_accepted(run, load_goal(run));
  record_check(run.graph,
               {.action_id = "converge_goal_" + std::to_string(goal),
                .goal_ref = goal,
                .self_model_ref = self_model,
                .has_provenance = true,
                .constraints_satisfied = accepted,
                .drift_count = 0,
                .drift_bound = run.config.drift_bound},
               goal);
  if (accepted) {
    set_goal_status(run.graph, goal, GoalStatus::Achieved);
    return DoneState{TerminatedBy::Success};
  }
  if (run.take_replan()) return PlanState();
  return DoneState{TerminatedBy::Incomplete};
}

}  // namespace vorlane
