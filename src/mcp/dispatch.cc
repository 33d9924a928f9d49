#include "mcp/dispatch.h"

#include "json/members.h"
#include "mcp/generation.h"
#include "mcp/resources.h"
#include "mcp/rpc.h"

namespace vorlane {
namespace {

// A request whose envelope and metadata are sound.
struct Request {
  const McpServer& server;
  const JsonValue& params;
  McpGeneration generation;
};

// No list is long enough to come in pages.
void list_params_check(const Request& request) {
  if (request.params.find("cursor"))
    throw McpError(McpError::InvalidParams, "this list does not accept a cursor");
}

JsonObject ping(const Request&) { return {}; }
JsonObject discover(const Request&) { return discover_result(); }

JsonObject list_tools(const Request& request) {
  list_params_check(request);
  return request.server.tools.list();
}

JsonObject list_resources(const Request& request) {
  list_params_check(request);
  return {{"resources", JsonArray()}};
}

JsonObject list_templates(const Request& request) {
  list_params_check(request);
  return list_resource_templates();
}

JsonObject call_tool(const Request& request) {
  if (request.generation == McpGeneration::Modern) request_state_check(request.params);
  return request.server.tools.call(request.server.context, request.params);
}

JsonObject read_atom(const Request& request) {
  if (request.generation == McpGeneration::Modern) request_state_check(request.params);
  return read_resource(request.server.context, request.params, request.generation);
}

struct Method {
  std::string_view name;
  JsonObject (*handle)(const Request& request);
  McpCaching caching = McpCaching::Unsaid;
  std::optional<McpGeneration> only = {};  // nothing: both generations have it
};

constexpr Method kMethods[] = {
    {"tools/call", call_tool},
    {"tools/list", list_tools, McpCaching::Public},
    {"resources/read", read_atom, McpCaching::Private},
    {"resources/list", list_resources, McpCaching::Public},
    {"resources/templates/list", list_templates, McpCaching::Public},
    {"server/discover", discover, McpCaching::Public, McpGeneration::Modern},
    {"ping", ping, McpCaching::Unsaid, McpGeneration::Legacy},
};

const Method& find_method(std::string_view name, McpGeneration generation) {
  for (const Method& method : kMethods)
    if (method.name == name && method.only.value_or(generation) == generation) return method;
  throw McpError(McpError::MethodNotFound, "method not found: " + std::string(name));
}

JsonObject run_request(const McpServer& server, const JsonValue& message) {
  const Text name = string_or_empty(message, "method");
  const JsonValue& params = member_or_null(message, "params");
  const McpGeneration generation = parse_request_meta(name, params);
  const Method& method = find_method(name, generation);
  JsonObject result = method.handle({server, params, generation});
  if (generation == McpGeneration::Legacy) return result;
  return result_metadata(std::move(result), method.caching);
}

}  // namespace

std::optional<JsonValue> dispatch_request(const McpServer& server, const JsonValue& message) {
  const JsonValue id = request_id_parse(message);
  try {
    if (const std::optional<std::string_view> fault = find_envelope_fault(message))
      throw McpError(McpError::InvalidRequest, "invalid request: " + std::string(*fault));
    if (!message.find("id")) return std::nullopt;
    if (id.is_null())
      throw McpError(McpError::InvalidRequest, "invalid request: id must be a string or integer");
    return jsonrpc_result(id, run_request(server, message));
  } catch (const McpError& error) {
    return jsonrpc_error(id, error);
  } catch (const std::exception& error) {
    tell_operator(error.what());
    tell_operator("request handler panicked");
    return jsonrpc_error(id, McpError::internal());
  }
}

}  // namespace vorlane
