#include "python/agent/completion.h"

#include "python/agent/members.h"
#include "python/binding/choice.h"
#include "python/json.h"

namespace vorlane {
namespace {

constexpr Choice<ToolChoice::Kind> kToolChoices[] = {{"auto", ToolChoice::Auto}, {"any", ToolChoice::Any}};
constexpr Choice<Effort> kEfforts[] = {{"low", Effort::Low},
                                       {"med", Effort::Medium},
                                       {"medium", Effort::Medium},
                                       {"high", Effort::High},
                                       {"max", Effort::Max}};
constexpr Choice<FinishReason> kFinishReasons[] = {{"stop", FinishReason::Stop},
                                                   {"length", FinishReason::Length},
                                                   {"tool_use", FinishReason::ToolUse},
                                                   {"tooluse", FinishReason::ToolUse},
                                                   {"refusal", FinishReason::Refusal},
                                                   {"content_filter", FinishReason::ContentFilter},
                                                   {"contentfilter", FinishReason::ContentFilter},
                                                   {"error", FinishReason::Error}};

template <class T>
T or_empty(const Dict& dict, std::string_view key) {
  return if_present<T>(dict, key).value_or(T());
}

JsonValue json_or_empty_object(const Dict& dict, std::string_view key) {
  return if_present<JsonValue>(dict, key).value_or(JsonObject());
}

Text require_text(const Dict& dict, const char* key, const std::string& what) {
  std::optional<Text> text = if_present<Text>(dict, key);
  if (!text) raise(PyExc_ValueError, what + " requires '" + key + "'");
  return *std::move(text);
}

std::optional<uint32_t> find_token_count(const Dict& usage, std::string_view key) {
  return unless_raised([&]() -> std::optional<uint32_t> {
    const PyRef count = usage.find(key);
    if (!count || !PyLong_Check(count.get()) || PyBool_Check(count.get())) return std::nullopt;
    return from_python<uint32_t>(count.get());
  });
}

std::optional<double> find_cost(const Dict& usage) {
  return unless_raised([&]() -> std::optional<double> {
    const PyRef value = usage.find("cost_usd");
    if (!value || PyBool_Check(value.get())) return std::nullopt;
    const double cost = from_python<double>(value.get());
    return is_valid_cost(cost) ? std::optional(cost) : std::nullopt;
  });
}

// What is wrong with it makes the usage or its cost absent, and never the answer.
std::optional<Usage> parse_llm_usage(const PyRef& object) {
  if (!object || !PyDict_Check(object.get())) return std::nullopt;
  const Dict usage(object.get());
  const std::optional<double> cost = find_cost(usage);
  const std::optional<uint32_t> input_tokens = find_token_count(usage, "input_tokens");
  const std::optional<uint32_t> output_tokens = find_token_count(usage, "output_tokens");
  if (!input_tokens || !output_tokens) return std::nullopt;
  return Usage{*input_tokens, *output_tokens, cost};
}

PyRef tool_choice_to_python(const ToolChoice& choice) {
  if (choice.kind != ToolChoice::Tool) return to_python(kToolChoices[choice.kind].name);
  return make_dict({{"type", to_python("tool")}, {"name", to_python(choice.name)}});
}

PyRef usage_to_python(const Usage& usage) {
  return make_dict({{"input_tokens", to_python(usage.input_tokens)},
                    {"output_tokens", to_python(usage.output_tokens)},
                    {"cost_usd", to_python(usage.cost_usd)}});
}

}  // namespace

template <>
struct FromPython<ToolCall> {
  static ToolCall convert(PyObject* object) {
    const Dict call = expect_dict(object, "tool call");
    return {or_empty<Text>(call, "id"), call.require<Text>("name", "tool call"),
            json_or_empty_object(call, "arguments"), or_empty<JsonValue>(call, "extra_content")};
  }
};

template <>
struct FromPython<ToolSpec> {
  static ToolSpec convert(PyObject* object) {
    const Dict spec = expect_dict(object, "tool spec");
    return {spec.require<Text>("name", "tool spec"), or_empty<Text>(spec, "description"),
            json_or_empty_object(spec, "input_schema")};
  }
};

template <>
struct FromPython<ToolChoice> {
  static ToolChoice convert(PyObject* object) {
    if (PyUnicode_Check(object))
      return {choose(from_python<std::string_view>(object), kToolChoices, "tool_choice",
                     "auto|any|{type:tool,name}")};
    return {ToolChoice::Tool, require_text(expect_dict(object, "tool_choice"), "name", "tool_choice tool")};
  }
};

template <>
struct FromPython<Effort> {
  static Effort convert(PyObject* object) {
    return choose(from_python<std::string_view>(object), kEfforts, "effort", "low|medium|high|max");
  }
};

template <>
struct FromPython<FinishReason> {
  static FinishReason convert(PyObject* object) {
    return choose(from_python<std::string_view>(object), kFinishReasons, "finish_reason",
                  "stop|length|tool_use|refusal|content_filter|error");
  }
};

// Braces keep the order in which members are read, and so which fault is told.
Message FromPython<Message>::convert(PyObject* object) {
  const Dict message = expect_dict(object, "message");
  const std::string role = message.require<std::string>("role", "message");
  const auto content = [&] { return or_empty<Text>(message, "content"); };
  if (role == to_string(Message::System)) return Message::system(content());
  if (role == to_string(Message::User)) return Message::user(content());
  if (role == to_string(Message::Assistant))
    return {Message::Assistant, content(), or_empty<std::vector<ToolCall>>(message, "tool_calls")};
  if (role != to_string(Message::Tool))
    raise(PyExc_ValueError, "unknown message role '" + role + "' (system|user|assistant|tool)");
  const Text call_id = require_text(message, "call_id", "tool message");
  return {.role = Message::Tool,
          .content = content(),
          .call_id = call_id,
          .is_error = or_empty<bool>(message, "is_error")};
}

CompletionRequest FromPython<CompletionRequest>::convert(PyObject* object) {
  const Dict dict = expect_dict(object, "request");
  CompletionRequest request;
  request.messages = dict.require<std::vector<Message>>("messages", "request");
  request.tools = or_empty<std::vector<ToolSpec>>(dict, "tools");
  request.tool_choice = or_empty<ToolChoice>(dict, "tool_choice");
  request.max_tokens = if_present<uint32_t>(dict, "max_tokens");
  request.temperature = if_present<float>(dict, "temperature");
  request.effort = if_present<Effort>(dict, "effort");
  request.output_schema = if_present<JsonValue>(dict, "output_schema");
  request.stop = or_empty<std::vector<Text>>(dict, "stop");
  request.seed = if_present<uint64_t>(dict, "seed");
  return request;
}

CompletionResponse FromPython<CompletionResponse>::convert(PyObject* object) {
  if (PyUnicode_Check(object)) return {.content = from_python<Text>(object)};
  const Dict dict = expect_dict(object, "complete() result (str or dict)");
  CompletionResponse response{.content = or_empty<Text>(dict, "content"),
                              .tool_calls = or_empty<std::vector<ToolCall>>(dict, "tool_calls"),
                              .usage = parse_llm_usage(dict.find("usage"))};
  response.finish_reason =
      if_present<FinishReason>(dict, "finish_reason")
          .value_or(response.tool_calls.empty() ? FinishReason::Stop : FinishReason::ToolUse);
  return response;
}

// Few providers have extra content, and nobody else should meet a member that means nothing to him.
PyRef to_python(const ToolCall& call) {
  PyRef dict = make_dict(
      {{"id", to_python(call.id)}, {"name", to_python(call.name)}, {"arguments", to_python(call.arguments)}});
  if (call.extra_content.kind() != JsonValue::Null)
    check_status(PyDict_SetItemString(dict.get(), "extra_content", to_python(call.extra_content).get()));
  return dict;
}

PyRef to_python(const ToolSpec& spec) {
  return make_dict({{"name", to_python(spec.name)},
                    {"description", to_python(spec.description)},
                    {"input_schema", to_python(spec.input_schema)}});
}

PyRef to_python(const Message& message) {
  PyRef role = to_python(to_string(message.role));
  PyRef content = to_python(message.content);
  if (message.role == Message::Assistant)
    return make_dict({{"role", std::move(role)},
                      {"content", std::move(content)},
                      {"tool_calls", to_python(message.tool_calls)}});
  if (message.role == Message::Tool)
    return make_dict({{"role", std::move(role)},
                      {"call_id", to_python(message.call_id)},
                      {"content", std::move(content)},
                      {"is_error", to_python(message.is_error)}});
  return make_dict({{"role", std::move(role)}, {"content", std::move(content)}});
}

PyRef to_python(const CompletionResponse& response) {
  return make_dict({{"content", to_python(response.content)},
                    {"tool_calls", to_python(response.tool_calls)},
                    {"usage", response.usage ? usage_to_python(*response.usage) : none()},
                    {"finish_reason", to_python(to_string(response.finish_reason))}});
}

PyRef llm_request_to_python(const CompletionRequest& request, std::string_view model_id) {
  return make_dict({{"messages", to_python(request.messages)},
                    {"tools", to_python(request.tools)},
                    {"tool_choice", tool_choice_to_python(request.tool_choice)},
                    {"max_tokens", to_python(request.max_tokens)},
                    {"temperature", to_python(request.temperature)},
                    {"effort", request.effort ? to_python(to_string(*request.effort)) : none()},
                    {"output_schema", to_python(request.output_schema)},
                    {"stop", to_python(request.stop)},
                    {"seed", to_python(request.seed)},
                    {"model_id", to_python(model_id)}});
}

PyRef llm_error_dict(const LlmError& error) {
  PyRef dict = error.kind() == LlmError::Http ? make_dict({{"status", to_python(error.status())},
                                                           {"retry_after", to_python(error.retry_after())}})
                                              : make_dict({});
  const PyRef common = make_dict({{"kind", to_python(to_string(error.kind()))},
                                  {"message", to_python(error.message())},
                                  {"pre_dispatch", to_python(error.pre_dispatch())},
                                  {"retryable", to_python(error.retryable())}});
  check_status(PyDict_Update(dict.get(), common.get()));
  return dict;
}

}  // namespace vorlane
