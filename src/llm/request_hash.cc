#include "llm/request_hash.h"

#include "base/bytes.h"
#include "base/hex.h"
#include "base/sort.h"
#include "crypto/sha256.h"
#include "json/members.h"
#include "json/write.h"

namespace vorlane {
namespace {

// Lets a JsonWriter write into a hash.
struct HashSink {
  void push_back(char byte) { hash.add({&byte, 1}); }
  void append(std::string_view bytes) { hash.add(bytes); }

  Sha256 hash;
};

JsonValue message_json(const Message& message) {
  JsonObject object{{"content", message.content}, {"role", to_string(message.role)}};
  if (message.role == Message::Assistant)
    object.set("tool_calls", make_json_array(message.tool_calls, tool_call_json));
  if (message.role == Message::Tool) {
    object.set("call_id", message.call_id);
    object.set("is_error", message.is_error);
  }
  return object;
}

JsonValue tool_choice_json(const ToolChoice& choice) {
  if (choice.kind == ToolChoice::Tool) return JsonObject{{"name", choice.name}, {"type", "tool"}};
  return choice.kind == ToolChoice::Any ? "any" : "auto";
}

JsonArray tools_by_name(const std::vector<ToolSpec>& tools) {
  const auto less = [&](uint32_t a, uint32_t b) { return tools[a].name < tools[b].name; };
  return make_json_array(sorted_order(tools.size(), less, nullptr),
                         [&](uint32_t position) { return tool_spec_json(tools[position]); });
}

}  // namespace

JsonValue canonical_json(const CompletionRequest& request) {
  JsonObject object;
  object.set("effort", request.effort ? JsonValue(to_string(*request.effort)) : nullptr);
  object.set("max_tokens", json_or_null(request.max_tokens));
  object.set("messages", make_json_array(request.messages, message_json));
  object.set("output_schema", json_or_null(request.output_schema));
  object.set("seed", json_or_null(request.seed));
  object.set("stop", JsonArray(request.stop.begin(), request.stop.end()));
  object.set("temperature", request.temperature ? temperature_json(*request.temperature) : nullptr);
  object.set("tool_choice", tool_choice_json(request.tool_choice));
  object.set("tools", tools_by_name(request.tools));
  return object;
}

std::string request_hash(std::string_view model_id, const CompletionRequest& request) {
  HashSink sink;
  sink.append(model_id);
  sink.push_back('\0');
  write_json_compact(canonical_json(request), sink);
  Digest32 digest;
  sink.hash.finish(digest);
  return to_hex(view(digest));
}

}  // namespace vorlane
