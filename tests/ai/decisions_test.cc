// What an agent decides from values alone.

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <cmath>

#include "ai/discovery/llm_proposer.h"
#include "ai/run/plan.h"
#include "ai/run/tool_rules.h"
#include "json/read.h"
#include "json/write.h"
#include "support/failure.h"

namespace vorlane {
namespace {

std::string text_of(std::optional<TerminatedBy> ending) {
  return !ending ? "" : std::string(ending->cap ? to_string(*ending->cap) : to_string(ending->kind));
}

TEST(Budget, TheFirstCapThatIsReachedEndsTheRun) {
  const struct {
    AgentBudget budget;
    RunUsage usage;
    std::string_view before_a_step, around_a_call;
  } cases[] = {
      {{}, {.tokens = 999'999, .cost_usd = std::nullopt, .wall_secs = 599, .steps = 49}, "", ""},
      {{.max_steps = 0, .max_cost_usd = NAN}, {}, "invalid_cost_limit", "invalid_cost_limit"},
      {{.max_cost_usd = INFINITY}, {}, "invalid_cost_limit", "invalid_cost_limit"},
      {{.max_cost_usd = -0.0}, {}, "cost", "cost"},
      {{}, {.tokens = std::nullopt, .steps = 50}, "steps", "token_usage_unavailable"},
      {{}, {.tokens = 1'000'000, .wall_secs = 600}, "tokens", "tokens"},
      {{.max_cost_usd = 1}, {.cost_usd = 1, .wall_secs = 600}, "wall", "cost"},
      {{.max_cost_usd = 1}, {.cost_usd = std::nullopt}, "cost_usage_unavailable", "cost_usage_unavailable"},
      {{.max_proposals = 0, .max_checker_calls = 0}, {}, "proposals", ""},
      {{.max_checker_calls = 2}, {.checker_calls = 2}, "checker_calls", ""},
  };
  for (const auto& [budget, usage, before_a_step, around_a_call] : cases) {
    EXPECT_EQ(text_of(check_run_budget(budget, usage)), before_a_step);
    EXPECT_EQ(text_of(check_call_budget(budget, usage)), around_a_call);
  }
}

TEST(Budget, WhatWasNotReportedOnceIsUnknownForGood) {
  const auto used = [](std::optional<double> cost) {
    return CompletionResponse{.usage = Usage{UINT32_MAX, 1, cost}};
  };
  const struct {
    LlmOutcome outcome;
    std::optional<uint64_t> tokens;
    std::optional<double> cost;
  } cases[] = {
      {used(0.25), 2ULL << 32, 0.75},
      {used(std::nullopt), 2ULL << 32, std::nullopt},
      {used(-1), 2ULL << 32, std::nullopt},
      {CompletionResponse{}, std::nullopt, std::nullopt},
      {LlmError(LlmError::Unsupported, "never sent"), 1ULL << 32, 0.5},
      {LlmError(LlmError::Transport, "no answer"), 1ULL << 32, 0.5},
      {LlmError(LlmError::Backend, "an answer of no use"), std::nullopt, std::nullopt},
  };
  for (const auto& [outcome, tokens, cost] : cases) {
    RunUsage usage;
    charge_llm_call(usage, outcome);
    charge_llm_call(usage, used(0.5));
    EXPECT_EQ(usage.tokens, tokens);
    EXPECT_EQ(usage.cost_usd, cost);
  }
}

std::string text_of_plan(std::string_view arguments) {
  const JsonValue plan = *read_json(arguments);
  const Goal goal = read_planned_goal(plan);
  std::string text = goal.prompt.str();
  for (const Text& criterion : goal.acceptance_criteria) text += " +" + criterion.str();
  for (const Text& constraint : goal.constraints) text += " -" + constraint.str();
  for (const PlannedTask& task : read_planned_tasks(plan))
    text += fmt::format(" {}({})", task.description.view(), fmt::join(task.deps, ","));
  return text;
}

TEST(Plan, TakesWhatIsOfUse) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"goal": {"prompt": "p", "acceptance_criteria": [1, "a"], "constraints": ["c"]}})", "p +a -c"},
      {R"({"goal": "{\"prompt\": \"p\"}", "tasks": "[{\"description\": \"a\"}]"})", "p a()"},
      {R"({"goal": "no JSON", "tasks": {"description": "a"}})", ""},
      {R"({"goal": {"prompt": 1, "constraints": "[\"c\"]"}, "tasks": []})", ""},
      {R"({"goal": null, "tasks": [{"description": "a", "deps": [1]}, {"description": "b", "deps": [1]}]})",
       " a() b()"},
      {R"({"goal": {}, "tasks": [7, {"description": "a"}, {"description": 2}, {"description": "b", "deps": "[0]"},
                                 {"description": "c", "deps": [1, -1, 0.0, "0", 2, 0]}]})",
       " a() b(0) c(1,0)"},
  };
  for (const auto& [arguments, expected] : cases) EXPECT_EQ(text_of_plan(arguments), expected) << arguments;
  for (const std::string_view arguments : {"{}", "[]", R"({"tasks": []})"})
    EXPECT_EQ(failure_of([&] { text_of_plan(arguments); }), "agent: plan missing 'goal'");
}

class DeclaredTool : public Tool {
 public:
  DeclaredTool(Text name, ToolPermissions permissions)
      : name_(std::move(name)), permissions_(std::move(permissions)) {}

  ToolSpec spec() const override { return {name_}; }
  ToolPermissions permissions() const override { return permissions_; }
  std::string call(const JsonValue&, const StopCheck&) override { return ""; }

 private:
  Text name_;
  ToolPermissions permissions_;
};

TEST(ToolRules, FollowTheWordsOfTheConstraints) {
  ToolRegistry tools;
  for (const DeclaredTool& tool :
       {DeclaredTool("Look", {.filesystem = FilesystemPermission{.read = {"/"}}}),
        DeclaredTool("save", {.filesystem = FilesystemPermission{.write = {"/"}}}),
        DeclaredTool("run", {.exec = ExecPermission{}}), DeclaredTool("mem_remember", {})})
    tools.add(std::make_unique<DeclaredTool>(tool));

  const std::pair<std::vector<Text>, std::string_view> cases[] = {
      {{}, "Look save run mem_remember "},
      {{"be brief, do not save"}, "Look save run mem_remember "},
      {{"Read-Only access"}, "Look "},
      {{"no mem_remember"}, "Look "},
      {{"Only use LOOK and unknown", "only the run tool"}, "Look run "},
      {{"only use look and save", "no writes"}, "Look "},
      {{"only the tools you need"}, ""},
  };
  for (const auto& [constraints, expected] : cases) {
    std::string allowed;
    for (const std::string name : {"Look", "look", "save", "run", "mem_remember", "unknown"})
      if (ToolRules(tools, constraints).allows(name)) allowed += name + " ";
    EXPECT_EQ(allowed, expected);
  }
}

TEST(Candidates, AreTheCallsOrTheFirstBracketedValue) {
  const std::pair<CompletionResponse, std::string_view> cases[] = {
      {{"[9]", {{"", "propose", 1}, {"", "other", "x"}}}, R"([1,"x"])"},
      {{"here: [1, 2, 3] or [4]"}, "[1,2,3]"},
      {{R"({"candidates": [{"a": 1}, [2]]})"}, R"([{"a":1},[2]])"},
      {{R"({"candidates": {"a": 1}})"}, R"([{"a":1}])"},
      {{R"({"candidates": [1], "why": 2})"}, R"([{"candidates":[1],"why":2}])"},
      {{R"(] "a \" [x]" ["]"])"}, R"(["]"])"},
      {{"{a: 1} [2]"}, "[]"},
      {{"[1, 2"}, "[]"},
  };
  for (const auto& [response, expected] : cases)
    EXPECT_EQ(render_json_text(read_candidates(response)), expected);
}

}  // namespace
}  // namespace vorlane
