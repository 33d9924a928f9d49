#include "llm/completion.h"

#include <algorithm>
#include <cmath>

#include "json/number.h"
#include "json/write.h"

namespace vorlane {

std::string_view to_string(Message::Role role) {
  constexpr std::string_view kWords[] = {"system", "user", "assistant", "tool"};
  return kWords[role];
}

std::string_view to_string(Effort effort) {
  constexpr std::string_view kWords[] = {"low", "medium", "high", "max"};
  return kWords[static_cast<size_t>(effort)];
}

std::string_view to_string(FinishReason reason) {
  constexpr std::string_view kWords[] = {"stop", "length", "tool_use", "refusal", "content_filter", "error"};
  return kWords[static_cast<size_t>(reason)];
}

JsonValue tool_call_json(const ToolCall& call) {
  return JsonObject{{"arguments", call.arguments}, {"id", call.id}, {"name", call.name}};
}

JsonValue tool_spec_json(const ToolSpec& spec) {
  return JsonObject{
      {"description", spec.description}, {"input_schema", spec.input_schema}, {"name", spec.name}};
}

JsonValue temperature_json(float temperature) {
  const std::optional<JsonValue> number = json_number_from_f32(temperature);
  if (!number) return nullptr;
  std::string digits = number->number().str();
  std::erase(digits, '+');
  return JsonValue::number(digits);
}

bool is_valid_cost(double cost_usd) noexcept { return std::isfinite(cost_usd) && cost_usd >= 0; }

uint64_t estimate_tokens(std::span<const Message> messages) {
  constexpr uint64_t kBytesOfToken = 4;
  uint64_t bytes = 0;
  for (const Message& message : messages) {
    bytes += message.content.size();
    for (const ToolCall& call : message.tool_calls)
      bytes += call.name.size() + render_secret_json(call.arguments).size();
  }
  return std::max<uint64_t>(bytes / kBytesOfToken, messages.size());
}

}  // namespace vorlane
