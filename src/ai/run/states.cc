#include "ai/run/states.h"

#include <algorithm>

#include "ai/graph/goals.h"
#include "ai/run/llm_calls.h"

namespace vorlane {
namespace {

// Empty when nothing is.
std::string_view what_is_wrong(const CompletionResponse& response) {
  switch (response.finish_reason) {
    case FinishReason::ToolUse:
      return response.tool_calls.empty() ? "provider reported tool use without a dispatchable tool call" : "";
    case FinishReason::Refusal:
      return "provider refused the request";
    case FinishReason::ContentFilter:
      return "provider filtered the response content";
    case FinishReason::Error:
      return "provider reported an error disposition";
    case FinishReason::Length:  // half an answer is of use, but half a file would replace the whole one
      if (!response.tool_calls.empty())
        return "provider reached its output limit within its tool calls; raise max_tokens";
      return response.content.empty() ? "provider reached its output limit before its answer" : "";
    case FinishReason::Stop:
      break;
  }
  return "";
}

}  // namespace

CompletionResponse call_provider(AgentRun& run, PromptId prompt_id, CompletionRequest request) {
  const PromptProvenance prompt = run.config.prompts.resolve(prompt_id);
  request.messages.insert(request.messages.begin(), Message::system(prompt.text));
  request.seed = run.config.seed;
  request.temperature = run.config.temperature;

  run.meter.check_call();
  LlmCallRecord call = call_llm(run.agent.llm(), std::move(request), run.check);
  persist_llm_calls(run.graph, run.meter.usage(), {&call, 1}, prompt);

  // Why there is no answer is worth more to people than what that means for the budget.
  CompletionResponse response = response_or_throw(std::move(call.outcome));
  run.meter.check_call();
  if (const std::string_view fault = what_is_wrong(response); !fault.empty())
    throw LlmError(LlmError::Backend, fault);
  return response;
}

CompletionRequest request_call_of(ToolSpec tool, Text question) {
  const ToolChoice choice{ToolChoice::Tool, tool.name};
  return {
      .messages = {Message::user(std::move(question))}, .tools = {std::move(tool)}, .tool_choice = choice};
}

const JsonValue* find_arguments(const std::vector<ToolCall>& calls, std::string_view tool) {
  const auto call = std::ranges::find_if(calls, [&](const ToolCall& each) { return each.name == tool; });
  return call == calls.end() ? nullptr : &call->arguments;
}

Goal load_goal(const AgentRun& run) {
  std::optional<Goal> goal = get_goal(run.graph, run.anchors.value().goal);
  if (!goal) throw AgentError("goal vanished");
  return *std::move(goal);
}

}  // namespace vorlane
