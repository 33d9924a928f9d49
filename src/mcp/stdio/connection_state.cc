#include "mcp/stdio/connection_state.h"

#include "json/members.h"
#include "mcp/generation.h"
#include "mcp/rpc.h"

namespace vorlane {
namespace {

using enum StdioConnectionState;

void refuse_if(bool forbidden, const char* message) {
  if (forbidden) throw McpError(McpError::InvalidRequest, message);
}

// Nothing for faulty metadata, which the dispatcher refuses in its turn.
std::optional<McpGeneration> find_generation(std::string_view method, const JsonValue& params) {
  try {
    return parse_request_meta(method, params);
  } catch (const McpError&) {
    return std::nullopt;
  }
}

StdioConnectionState state_after_first_request(std::string_view method, const JsonValue& params) {
  const std::optional<McpGeneration> generation = find_generation(method, params);
  if (!generation || method == "server/discover") return Fresh;
  if (generation == McpGeneration::Modern) return Modern;
  refuse_if(method != "initialize", "legacy stdio connections must initialize before other requests");
  return LegacyInitialized;
}

}  // namespace

StdioConnectionState state_after_request(StdioConnectionState state, const JsonValue& request) {
  const Text method = string_or_empty(request, "method");
  const JsonValue& params = member_or_null(request, "params");
  const bool modern = has_modern_metadata(params);
  switch (state) {
    case Fresh:
      return state_after_first_request(method, params);
    case LegacyInitialized:
      refuse_if(modern || method != "ping",
                "legacy initialization is incomplete: send notifications/initialized first");
      break;
    case LegacyReady:
      refuse_if(modern, "modern request metadata is not valid on a legacy stdio connection");
      refuse_if(method == "initialize", "legacy initialization has already completed");
      break;
    case Modern:
      refuse_if(!modern, "modern stdio requests require per-request protocol metadata");
      break;
  }
  return state;
}

StdioConnectionState state_after_notification(StdioConnectionState state, const JsonValue& notification) {
  const bool ready = string_or_empty(notification, "method") == "notifications/initialized" &&
                     is_absent_or(member_or_null(notification, "params"), "_meta", JsonValue::Object);
  return ready && state == LegacyInitialized ? LegacyReady : state;
}

}  // namespace vorlane
