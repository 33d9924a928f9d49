#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "ai/run/agent.h"

namespace vorlane {

// A run is a machine of states. Each has a `step`, which does its work and gives the next one.
//
//   Plan -> SelectTask -> DispatchTools -> Observe -> SelectTask -> Converge -> Done
//                          ^                    |
//                          +--- ContinueTask <--+
//
// A turn without calls skips DispatchTools. What goes wrong leads to Reflect, and from there to Plan.

// What all steps of one run share.
struct AgentRun {
  // What every check of the run refers to.
  struct Anchors {
    AtomId goal;
    AtomId self_model;
  };

  const Agent& agent;
  const BeliefGraph& graph;
  const AgentConfig& config;
  const Text prompt;
  const StopCheck check;  // whether somebody wants the run to end
  RunMeter meter;
  std::optional<Anchors> anchors = {};  // from the first plan on
  uint32_t drift_count = 0;             // violations so far
  uint32_t replans = 0;
  bool replan_requested = false;  // by the model

  // For steps that do as much as a model asks for, such as 10,000 calls in one answer: between any two parts
  // of them the run can be ended, and its time may be over.
  void check_within_step() {
    check();
    meter.check_wall();
  }

  // Counts a return to planning. False when none is left.
  bool take_replan() noexcept {
    if (replans >= config.max_replans) return false;
    ++replans;
    return true;
  }
};

// The source of the evidence that is the model's own answer to a task.
inline constexpr std::string_view kAnswerSource = "answer";

// Where an attempt at a task stands.
struct TaskTurn {
  AtomId task;
  uint32_t number = 0;
  std::vector<Message> conversation = {};  // of the turns before it
};

struct PlanState {};
struct SelectTaskState {};
struct ContinueTaskState {
  TaskTurn turn;
};
struct DispatchToolsState {
  TaskTurn turn;
  Message reply;
};
struct ObserveState {
  TaskTurn turn;
  Message reply;                      // without tool calls it is the answer
  std::vector<Message> results = {};  // one for each call
};
struct ReflectState {
  static ReflectState task_failed(AtomId task) { return {"TaskFailed(" + std::to_string(task) + ")"}; }
  static ReflectState violation(AtomId task) { return {"CoInstViolation(" + std::to_string(task) + ")"}; }
  static ReflectState explicit_replan() { return {"ExplicitReplan"}; }
  static ReflectState budget_pressure() { return {"BudgetPressure"}; }

  std::string reason;  // as the model is told it
};
struct ConvergeState {};
struct DoneState {
  TerminatedBy ending;
};

using AgentState = std::variant<PlanState, SelectTaskState, ContinueTaskState, DispatchToolsState,
                                ObserveState, ReflectState, ConvergeState, DoneState>;

AgentState step(AgentRun& run, PlanState state);           // plan.cc
AgentState step(AgentRun& run, SelectTaskState state);     // execute.cc
AgentState step(AgentRun& run, ContinueTaskState state);   // execute.cc
AgentState step(AgentRun& run, DispatchToolsState state);  // execute.cc
AgentState step(AgentRun& run, ObserveState state);        // judge.cc
AgentState step(AgentRun& run, ReflectState state);        // plan.cc
AgentState step(AgentRun& run, ConvergeState state);       // judge.cc
inline AgentState step(AgentRun&, DoneState state) { return state; }

// Every call of a run to its model: it puts the system prompt before the messages, and is checked against the
// budget, charged and recorded before anybody looks at the answer. One that is of no use is an LlmError.
CompletionResponse call_provider(AgentRun& run, PromptId prompt, CompletionRequest request);

// A request that leaves the model no choice but to call this tool.
CompletionRequest request_call_of(ToolSpec tool, Text question);

// The arguments of the first call of that name; null when there is none.
const JsonValue* find_arguments(const std::vector<ToolCall>& calls, std::string_view tool);

// The goal of a run that has its anchors.
Goal load_goal(const AgentRun& run);

}  // namespace vorlane
