#include "llm/providers/anthropic.h"

#include "json/members.h"
#include "llm/prices.h"
#include "llm/providers/refusals.h"

namespace vorlane {
namespace {

constexpr std::string_view kApiVersion = "2023-06-01";
constexpr uint32_t kDefaultMaxTokens = 4096;

Text system_text(const std::vector<Message>& messages) {
  SecretBytes text;
  for (const Message& message : messages) {
    if (message.role != Message::System) continue;
    if (!text.empty()) text.push_back('\n');
    SecretSink(text).append(message.content);
  }
  return Text::secret(view(text));
}

JsonArray assistant_blocks(const Message& message) {
  JsonArray blocks;
  if (!message.content.empty()) blocks.push_back(JsonObject{{"type", "text"}, {"text", message.content}});
  for (const ToolCall& call : message.tool_calls)
    blocks.push_back(
        JsonObject{{"type", "tool_use"}, {"id", call.id}, {"name", call.name}, {"input", call.arguments}});
  return blocks;
}

JsonValue turn_json(const Message& message) {
  if (message.role == Message::Assistant)
    return JsonObject{{"role", "assistant"}, {"content", assistant_blocks(message)}};
  if (message.role == Message::User) return JsonObject{{"role", "user"}, {"content", message.content}};
  const JsonValue result = JsonObject{{"type", "tool_result"},
                                      {"tool_use_id", message.call_id},
                                      {"content", message.content},
                                      {"is_error", message.is_error}};
  return JsonObject{{"role", "user"}, {"content", JsonArray{result}}};
}

void add_messages(JsonObject& body, const std::vector<Message>& messages) {
  if (const Text system = system_text(messages); !system.empty()) body.set("system", system);
  JsonArray turns;
  for (const Message& message : messages)
    if (message.role != Message::System) turns.push_back(turn_json(message));
  body.set("messages", std::move(turns));
}

void add_tools(JsonObject& body, const CompletionRequest& request, const ModelRefusals& refused) {
  if (request.tools.empty()) return;
  body.set("tools", make_json_array(request.tools, tool_spec_json));
  if (refused.forced_tool) return;
  const ToolChoice& choice = request.tool_choice;
  if (choice.kind == ToolChoice::Any) body.set("tool_choice", JsonObject{{"type", "any"}});
  if (choice.kind == ToolChoice::Tool)
    body.set("tool_choice", JsonObject{{"type", "tool"}, {"name", choice.name}});
}

void add_output_config(JsonObject& body, const CompletionRequest& request) {
  JsonObject config;
  if (request.effort) config.set("effort", to_string(*request.effort));
  if (request.output_schema)
    config.set("format", JsonObject{{"type", "json_schema"}, {"schema", *request.output_schema}});
  if (!config.empty()) body.set("output_config", std::move(config));
}

// What the blocks of an answer hold.
struct Content {
  SecretBytes text;
  std::vector<ToolCall> tool_calls;
  std::string skipped;  // the types of the other blocks, with commas between them
};

Content read_blocks(const JsonArray& blocks) {
  Content content;
  std::string_view separator;
  for (const JsonValue& block : blocks) {
    const Text type = find_string(block, "type").value_or("untyped");
    if (type == "text")
      SecretSink(content.text).append(string_or_empty(block, "text"));
    else if (type == "tool_use")
      content.tool_calls.push_back(
          {string_or_empty(block, "id"), string_or_empty(block, "name"), member_or_null(block, "input")});
    else
      content.skipped.append(std::exchange(separator, ", ")).append(type.view());
  }
  return content;
}

FinishReason read_stop_reason(std::string_view reason) {
  if (reason == "end_turn" || reason == "stop_sequence") return FinishReason::Stop;
  if (reason == "tool_use") return FinishReason::ToolUse;
  if (reason == "max_tokens" || reason == "model_context_window_exceeded") return FinishReason::Length;
  return reason == "refusal" ? FinishReason::Refusal : FinishReason::Error;
}

std::optional<Usage> read_usage(const JsonValue& usage, std::string_view model) {
  auto input_tokens = find_integer<uint32_t>(usage, "input_tokens");
  const auto output_tokens = find_integer<uint32_t>(usage, "output_tokens");
  if (!input_tokens || !output_tokens) return std::nullopt;
  for (const char* key : {"cache_read_input_tokens", "cache_creation_input_tokens"}) {
    if (usage.find(key) == nullptr) continue;
    const auto cached = find_integer<uint32_t>(usage, key);
    if (!cached || *cached > UINT32_MAX - *input_tokens) return std::nullopt;
    *input_tokens += *cached;
  }
  return priced_usage(*input_tokens, *output_tokens, model_price_per_mtok(model));
}

}  // namespace

JsonValue ClaudeClient::build_request(const CompletionRequest& request, std::string_view model) {
  const ModelRefusals refused = refusals_of(model);
  JsonObject body{{"model", model}, {"max_tokens", request.max_tokens.value_or(kDefaultMaxTokens)}};
  add_messages(body, request.messages);
  add_tools(body, request, refused);
  if (request.temperature && !refused.temperature)
    body.set("temperature", temperature_json(*request.temperature));
  add_output_config(body, request);
  if (!request.stop.empty()) body.set("stop_sequences", JsonArray(request.stop.begin(), request.stop.end()));
  return body;
}

CompletionResponse ClaudeClient::read_response(const JsonValue& answer, std::string_view model) {
  const JsonArray* blocks = find_array(answer, "content");
  if (blocks == nullptr) throw LlmError(LlmError::Backend, "anthropic: missing content array");
  Content content = read_blocks(*blocks);
  const FinishReason reason = read_stop_reason(string_or_empty(answer, "stop_reason"));
  if (reason == FinishReason::Length && content.text.empty() && content.tool_calls.empty())
    throw LlmError(LlmError::Backend,
                   "anthropic: hit an output limit with no text or tool_use (skipped blocks: [" +
                       content.skipped + "]); raise max_tokens or cap reasoning via output_config effort");
  return {.content = Text::secret(view(content.text)),
          .tool_calls = std::move(content.tool_calls),
          .usage = read_usage(member_or_null(answer, "usage"), model),
          .finish_reason = reason};
}

CompletionResponse ClaudeClient::complete(const CompletionRequest& request, const StopCheck& check) {
  const HttpHeader headers[] = {
      {"x-api-key", view(api_key_)}, {"anthropic-version", kApiVersion}, kJsonContentType};
  return read_response(
      agent_.post_json(endpoint_, headers, build_request(request, model_), view(api_key_), check), model_);
}

ClientIdentity ClaudeClient::client_identity() const {
  const std::string max_tokens = std::to_string(kDefaultMaxTokens);
  const WireDefault defaults[] = {{"wire", "anthropic-messages-v2"},
                                  {"anthropic-version", kApiVersion},
                                  {"default_max_tokens", max_tokens},
                                  {"structured_outputs", "json-schema-output-config-v1"}};
  return ClientIdentity::of("claude", endpoint_, defaults);
}

}  // namespace vorlane
