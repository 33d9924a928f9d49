#include "llm/outcome.h"

#include <algorithm>

#include "json/members.h"
#include "json/number.h"

namespace vorlane {
namespace {

// In the order of FinishReason.
constexpr std::string_view kFinishReasons[] = {"Stop",    "Length",        "ToolUse",
                                               "Refusal", "ContentFilter", "Error"};

JsonValue usage_json(const Usage& usage) {
  return JsonObject{{"cost_usd", f64_to_json(usage.cost_usd)},
                    {"input_tokens", usage.input_tokens},
                    {"output_tokens", usage.output_tokens}};
}

JsonObject to_json(const CompletionResponse& response) {
  return {{"content", response.content},
          {"finish_reason", finish_reason_name(response.finish_reason)},
          {"tool_calls", make_json_array(response.tool_calls, tool_call_json)},
          {"usage", response.usage ? usage_json(*response.usage) : nullptr}};
}

JsonObject to_json(const LlmError& failure) {
  JsonObject error{{"kind", to_string(failure.kind())}, {"message", failure.message()}};
  if (failure.kind() == LlmError::Http) {
    error.set("retry_after", json_or_null(failure.retry_after()));
    error.set("status", failure.status());
  }
  return {{"error", error}, {"pre_dispatch", failure.pre_dispatch()}, {"usage", nullptr}};
}

LlmError read_failure(const JsonValue& error) {
  const Text message = find_string(error, "message").value_or("recorded provider failure");
  const Text word = string_or_empty(error, "kind");
  if (word == to_string(LlmError::Http))
    return LlmError::http(find_integer<uint16_t>(error, "status").value_or(0), message,
                          find_integer<uint64_t>(error, "retry_after"));
  for (const LlmError::Kind kind : {LlmError::Transport, LlmError::Unsupported})
    if (word == to_string(kind)) return LlmError(kind, message);
  return LlmError(LlmError::Backend, message);
}

std::vector<ToolCall> read_tool_calls(const JsonArray* recorded) {
  std::vector<ToolCall> calls;
  if (recorded == nullptr) return calls;
  for (const JsonValue& call : *recorded) {
    const auto id = find_string(call, "id");
    const auto name = find_string(call, "name");
    if (id && name) calls.push_back({*id, *name, member_or_null(call, "arguments")});
  }
  return calls;
}

std::optional<Usage> read_usage(const JsonValue& recorded) {
  const auto input_tokens = find_integer<uint32_t>(recorded, "input_tokens");
  const auto output_tokens = find_integer<uint32_t>(recorded, "output_tokens");
  if (!input_tokens || !output_tokens) return std::nullopt;
  Usage usage{*input_tokens, *output_tokens};
  if (const auto cost = find_finite_number(recorded, "cost_usd"); cost && is_valid_cost(*cost))
    usage.cost_usd = cost;
  return usage;
}

FinishReason read_finish_reason(std::string_view name) {
  const auto* found = std::ranges::find(kFinishReasons, name);
  if (found == std::end(kFinishReasons)) return FinishReason::Stop;
  return static_cast<FinishReason>(found - kFinishReasons);
}

}  // namespace

std::string_view finish_reason_name(FinishReason reason) {
  return kFinishReasons[static_cast<size_t>(reason)];
}

CompletionResponse response_or_throw(LlmOutcome outcome) {
  if (const auto* failure = std::get_if<LlmError>(&outcome)) throw *failure;
  return std::get<CompletionResponse>(std::move(outcome));
}

JsonValue outcome_json(const LlmOutcome& outcome, uint32_t attempt) {
  JsonObject recorded = std::visit([](const auto& result) { return to_json(result); }, outcome);
  recorded.set("attempt", attempt);
  return recorded;
}

LlmOutcome read_outcome(const JsonValue& recorded) {
  if (const JsonValue* error = recorded.find("error")) return read_failure(*error);
  return CompletionResponse{.content = string_or_empty(recorded, "content"),
                            .tool_calls = read_tool_calls(find_array(recorded, "tool_calls")),
                            .usage = read_usage(member_or_null(recorded, "usage")),
                            .finish_reason = read_finish_reason(string_or_empty(recorded, "finish_reason"))};
}

}  // namespace vorlane
