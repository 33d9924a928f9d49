#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "base/text.h"
#include "json/value.h"

namespace vorlane {

// What is said to a language model and what it answers, whoever provides it. Copies share their long texts.

// A model's wish that a tool be run.
struct ToolCall {
  Text id;  // the provider's; may be empty
  Text name;
  JsonValue arguments;  // an object, if the model behaves

  // What the provider wants back with the call, if it is not null. Only the provider understands it, and it
  // is no part of what was said: neither hashes nor records have it.
  JsonValue extra_content = {};
};

// A tool as it is offered to a model.
struct ToolSpec {
  Text name;
  Text description;
  JsonValue input_schema;
};

struct Message {
  enum Role : uint8_t { System, User, Assistant, Tool };

  static Message system(Text content) { return {System, std::move(content)}; }
  static Message user(Text content) { return {User, std::move(content)}; }
  static Message assistant(Text content, std::vector<ToolCall> tool_calls = {}) {
    return {Assistant, std::move(content), std::move(tool_calls)};
  }
  static Message tool_result(Text call_id, Text content) {
    return {Tool, std::move(content), {}, std::move(call_id)};
  }
  static Message tool_failure(Text call_id, Text content) {
    return {Tool, std::move(content), {}, std::move(call_id), true};
  }

  Role role;
  Text content;
  std::vector<ToolCall> tool_calls = {};  // of the assistant only
  Text call_id = {};                      // of a tool only: the call that it answers
  bool is_error = false;                  // of a tool only
};

struct ToolChoice {
  enum Kind : uint8_t {
    Auto,  // the model decides
    Any,   // it must call some tool
    Tool,  // it must call the one that is named
  };

  Kind kind = Auto;
  Text name = {};
};

// How much a model should reason.
enum class Effort : uint8_t { Low, Medium, High, Max };

// The model is not named here, it is the client's. What is absent is left to the provider.
struct CompletionRequest {
  std::vector<Message> messages;  // the oldest first
  std::vector<ToolSpec> tools;
  ToolChoice tool_choice;
  std::optional<uint32_t> max_tokens;
  std::optional<float> temperature;
  std::optional<uint64_t> seed;
  std::optional<Effort> effort;
  std::optional<JsonValue> output_schema;  // that the text of the answer must follow
  std::vector<Text> stop;
};

enum class FinishReason : uint8_t { Stop, Length, ToolUse, Refusal, ContentFilter, Error };

struct Usage {
  uint32_t input_tokens = 0;  // with those that the provider had cached
  uint32_t output_tokens = 0;
  std::optional<double> cost_usd;  // where the model's price is known
};

struct CompletionResponse {
  Text content;
  std::vector<ToolCall> tool_calls;
  std::optional<Usage> usage;  // absent when the provider's counts are of no use
  FinishReason finish_reason = FinishReason::Stop;
};

// The words in lower case, such as "tool_use".
std::string_view to_string(Message::Role role);
std::string_view to_string(Effort effort);
std::string_view to_string(FinishReason reason);

// The objects in which hashes and records have them.
JsonValue tool_call_json(const ToolCall& call);
JsonValue tool_spec_json(const ToolSpec& spec);

// The shortest digits, and an exponent without a plus sign; null for what is not finite.
JsonValue temperature_json(float temperature);

// Whether a reported cost can be added to others: it is finite and not negative.
bool is_valid_cost(double cost_usd) noexcept;

// A token for every four bytes, and at least one for each message.
uint64_t estimate_tokens(std::span<const Message> messages);

}  // namespace vorlane
