#include "llm/providers/chat_completions.h"

#include <algorithm>

#include "json/members.h"
#include "json/read.h"
#include "json/write.h"
#include "llm/embedded_json.h"
#include "llm/prices.h"
#include "llm/providers/refusals.h"

namespace vorlane {
namespace {

constexpr std::string_view kEffortProfile = "reasoning-effort-low-medium-high-v1";

// The request.

JsonObject function_json(JsonObject function) {
  return {{"type", "function"}, {"function", std::move(function)}};
}

JsonValue call_json(const ToolCall& call) {
  const Text arguments = Text::secret(view(render_secret_json(call.arguments)));
  JsonObject object = function_json({{"name", call.name}, {"arguments", arguments}});
  object.set("id", call.id);
  if (call.extra_content.kind() != JsonValue::Null) object.set("extra_content", call.extra_content);
  return object;
}

JsonValue message_json(const Message& message) {
  JsonObject object{{"role", to_string(message.role)}, {"content", message.content}};
  if (message.role == Message::Assistant && message.content.empty()) object.set("content", nullptr);
  if (!message.tool_calls.empty()) object.set("tool_calls", make_json_array(message.tool_calls, call_json));
  if (message.role == Message::Tool) object.set("tool_call_id", message.call_id);
  return object;
}

JsonValue tool_json(const ToolSpec& tool) {
  return function_json(
      {{"name", tool.name}, {"description", tool.description}, {"parameters", tool.input_schema}});
}

void add_tools(JsonObject& body, const CompletionRequest& request, const ModelRefusals& refused) {
  if (request.tools.empty()) return;
  body.set("tools", make_json_array(request.tools, tool_json));
  if (refused.forced_tool) return;
  const ToolChoice& choice = request.tool_choice;
  if (choice.kind == ToolChoice::Any) body.set("tool_choice", "required");
  if (choice.kind == ToolChoice::Tool)
    body.set("tool_choice", function_json(JsonObject{{"name", choice.name}}));
}

[[noreturn]] void refuse(const ChatSettings& settings, std::string_view reason) {
  throw LlmError(LlmError::Unsupported, settings.provider + ": " + std::string(reason));
}

std::optional<std::string_view> choose_effort(const ChatSettings& settings, std::optional<Effort> effort) {
  if (!effort) return settings.reasoning_effort;
  if (!settings.supports_request_effort || effort == Effort::Max) {
    const std::string profile(settings.supports_request_effort ? kEffortProfile : "unsupported");
    refuse(settings, "request effort=" + std::string(to_string(*effort)) + " is not supported by model " +
                         settings.model + " under profile " + profile);
  }
  if (settings.reasoning_effort)
    refuse(settings, "request effort cannot override the client's fixed reasoning_effort");
  return to_string(*effort);
}

JsonValue response_format(const ChatSettings& settings, const JsonValue& schema) {
  if (!settings.supports_strict_output_schema)
    refuse(settings, "strict output_schema is not supported by this client");
  const JsonObject format{{"name", "vorlane_structured_output"}, {"strict", true}, {"schema", schema}};
  return JsonObject{{"type", "json_schema"}, {"json_schema", format}};
}

JsonValue build_request(const ChatSettings& settings, const CompletionRequest& request) {
  const ModelRefusals refused = refusals_of(settings.model);
  JsonObject body;
  body.set("model", settings.model);
  body.set("messages", make_json_array(request.messages, message_json));
  add_tools(body, request, refused);
  if (request.max_tokens) body.set(settings.max_tokens_field, *request.max_tokens);
  if (request.temperature && !refused.temperature)
    body.set("temperature", temperature_json(*request.temperature));
  if (request.seed && settings.supports_seed) body.set("seed", *request.seed);
  if (!request.stop.empty()) body.set("stop", JsonArray(request.stop.begin(), request.stop.end()));
  if (const auto effort = choose_effort(settings, request.effort))
    body.set("reasoning_effort", *effort);
  else if (refused.reasoning_with_tools && !request.tools.empty())
    body.set("reasoning_effort", "none");
  if (request.output_schema) body.set("response_format", response_format(settings, *request.output_schema));
  return body;
}

// The answer.

// None at all when the arguments of one are no JSON text.
std::vector<ToolCall> read_tool_calls(const JsonArray& entries) {
  std::vector<ToolCall> calls;
  for (const JsonValue& entry : entries) {
    const JsonValue& function = member_or_null(entry, "function");
    auto arguments = read_secret_json(string_or_empty(function, "arguments"));
    if (!arguments) return {};
    calls.push_back({string_or_empty(entry, "id"), string_or_empty(function, "name"), *std::move(arguments),
                     member_or_null(entry, "extra_content")});
  }
  return calls;
}

ToolCall recovered_call(const Text& name, JsonValue arguments) {
  return {"recovered_" + name.str(), name, std::move(arguments)};
}

// Small models write a call that they are forced to make into their text.
std::optional<ToolCall> recover_tool_call(std::string_view text, const std::vector<ToolSpec>& tools) {
  text.remove_prefix(std::min(text.find('{'), text.size()));
  std::optional<JsonValue> object = read_embedded_json(text);
  if (!object) return std::nullopt;
  const std::optional<Text> name = find_string(*object, "name");
  if (!name) {
    if (tools.size() != 1 || object->find("tool_calls") != nullptr) return std::nullopt;
    return recovered_call(tools[0].name, *std::move(object));
  }
  if (std::ranges::find(tools, *name, &ToolSpec::name) == tools.end()) return std::nullopt;
  for (const char* key : {"parameters", "arguments"})
    if (const JsonValue* arguments = object->find(key)) return recovered_call(*name, *arguments);
  return recovered_call(*name, JsonObject());
}

// A call that was cut off may still be JSON, with only the beginning of a text in it: that must not pass for
// tool use. Where none of the calls is left, the text before them must not pass for half an answer.
CompletionResponse read_calls(const Text& text, const JsonArray& entries, std::string_view reason) {
  CompletionResponse response{
      .content = text, .tool_calls = read_tool_calls(entries), .finish_reason = FinishReason::ToolUse};
  if (reason == "length" && !response.tool_calls.empty()) response.finish_reason = FinishReason::Length;
  return response;
}

FinishReason read_finish_reason(std::string_view reason) {
  if (reason == "stop") return FinishReason::Stop;
  if (reason == "length") return FinishReason::Length;
  return reason == "tool_calls" || reason == "function_call" ? FinishReason::ToolUse : FinishReason::Error;
}

CompletionResponse read_choice(const JsonValue& choice, const CompletionRequest& request) {
  const JsonValue* message = choice.find("message");
  if (message == nullptr) throw LlmError(LlmError::Backend, "openai: missing message");
  const Text text = string_or_empty(*message, "content");
  const Text refusal = string_or_empty(*message, "refusal");
  const Text reason = string_or_empty(choice, "finish_reason");

  if (reason == "content_filter")
    return {.content = text.empty() ? refusal : text, .finish_reason = FinishReason::ContentFilter};
  if (!refusal.empty()) return {.content = refusal, .finish_reason = FinishReason::Refusal};
  if (const JsonArray* calls = find_array(*message, "tool_calls"); calls != nullptr && !calls->empty())
    return read_calls(text, *calls, reason);
  if (request.tool_choice.kind != ToolChoice::Auto)
    if (const std::optional<ToolCall> call = recover_tool_call(text, request.tools))
      return {.content = text, .tool_calls = {*call}, .finish_reason = FinishReason::ToolUse};
  return {.content = text, .finish_reason = read_finish_reason(reason)};
}

// Gemini has what the model thought in the total alone: 10 tokens of a prompt and 5 of an answer are 115 in
// all, and 105 are paid for as output. A smaller total makes no sense.
std::optional<uint32_t> read_output_tokens(const JsonValue& usage, uint32_t prompt_tokens,
                                           uint32_t completion_tokens) {
  if (usage.find("total_tokens") == nullptr) return completion_tokens;
  const uint64_t total = find_integer<uint64_t>(usage, "total_tokens").value_or(0);
  if (total < uint64_t{prompt_tokens} + completion_tokens || total - prompt_tokens > UINT32_MAX)
    return std::nullopt;
  return static_cast<uint32_t>(total - prompt_tokens);
}

std::optional<Usage> read_usage(const ChatSettings& settings, const JsonValue& usage) {
  const auto prompt_tokens = find_integer<uint32_t>(usage, "prompt_tokens");
  const auto completion_tokens = find_integer<uint32_t>(usage, "completion_tokens");
  if (!prompt_tokens || !completion_tokens) return std::nullopt;
  const std::optional<uint32_t> output_tokens = read_output_tokens(usage, *prompt_tokens, *completion_tokens);
  if (!output_tokens) return std::nullopt;
  return priced_usage(*prompt_tokens, *output_tokens,
                      settings.estimate_cost ? model_price_per_mtok(settings.model) : std::nullopt);
}

CompletionResponse read_response(const ChatSettings& settings, const JsonValue& answer,
                                 const CompletionRequest& request) {
  const JsonArray* choices = find_array(answer, "choices");
  if (choices == nullptr || choices->empty()) throw LlmError(LlmError::Backend, "openai: missing choices");
  CompletionResponse response = read_choice(choices->front(), request);
  response.usage = read_usage(settings, member_or_null(answer, "usage"));
  return response;
}

}  // namespace

CompletionResponse OpenAiCompatClient::complete(const CompletionRequest& request, const StopCheck& check) {
  const JsonValue body = build_request(settings_, request);
  const std::string url = std::string(without_trailing_slashes(settings_.base_url)) + "/chat/completions";
  SecretBytes authorization = to_secret("Bearer ");
  SecretSink(authorization).append(view(settings_.api_key));
  const HttpHeader headers[] = {{"authorization", view(authorization)}, kJsonContentType};
  return read_response(settings_, agent_.post_json(url, headers, body, view(settings_.api_key), check),
                       request);
}

ClientIdentity OpenAiCompatClient::client_identity() const {
  const std::string fixed_effort = settings_.reasoning_effort.value_or("<none>");
  std::vector<WireDefault> defaults = {
      {"wire",
       settings_.supports_request_effort ? "openai-chat-completions-v3" : "openai-chat-completions-v2"},
      {"max_tokens_field", settings_.max_tokens_field},
      {"reasoning_effort", fixed_effort}};
  if (settings_.supports_request_effort) defaults.push_back({"request_effort", kEffortProfile});
  defaults.push_back({"structured_outputs",
                      settings_.supports_strict_output_schema ? "strict-json-schema-v1" : "unsupported"});
  return ClientIdentity::of(settings_.provider, settings_.base_url, defaults);
}

}  // namespace vorlane
