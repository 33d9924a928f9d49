#include "mcp/tool.h"

#include <fmt/format.h>

#include <cerrno>

#include "json/members.h"
#include "json/write.h"
#include "mcp/rpc.h"
#include "mem/error.h"

namespace vorlane {
namespace {

JsonObject normalize_tool_schema(JsonObject schema) {
  schema.set("$schema", "https://json-schema.org/draft/2020-12/schema");
  return schema;
}

JsonObject annotations(const McpToolHints& hints) {
  JsonObject members = {{"readOnlyHint", hints.read_only},
                        {"idempotentHint", hints.idempotent},
                        {"openWorldHint", hints.open_world}};
  if (hints.destructive) members.set("destructiveHint", *hints.destructive);
  return members;
}

JsonObject definition(const McpTool* tool) {
  return {{"name", tool->name},
          {"description", tool->description},
          {"annotations", annotations(tool->hints)},
          {"inputSchema", normalize_tool_schema(tool->input_schema())},
          {"outputSchema", normalize_tool_schema(tool->output_schema())}};
}

bool concerns_the_caller(const StorageError& error) {
  switch (error.kind()) {
    case StorageError::Interrupted:
    case StorageError::RegionInUse:
    case StorageError::AtomInUse:
      return true;
    case StorageError::Io:
      return error.io_error().code == ENOSPC || error.io_error().code == EDQUOT;  // until something is erased
    default:
      return false;
  }
}

// An invalid value is one of the call: plaintext regions refuse some of JSON's strings and numbers.
bool concerns_the_caller(const SqlError& error) {
  if (error.storage() != nullptr) return concerns_the_caller(*error.storage());
  return error.kind() == SqlError::InvalidValue;
}

bool concerns_the_caller(const MemError& error) {
  switch (error.kind()) {
    case MemError::Storage:
      return concerns_the_caller(*error.storage());
    case MemError::Sql:
      return concerns_the_caller(*error.sql());
    case MemError::Embedding:
    case MemError::Invalid:
      return false;
    default:
      return true;
  }
}

// Of what a caller gives, only the kind of an atom becomes part of a key as it is.
bool has_long_kind(const MemError& error) {
  const SqlError* const sql = error.sql();
  if (sql == nullptr) return false;
  const StorageError* const storage = sql->storage();
  return storage != nullptr ? storage->kind() == StorageError::KeyTooLarge
                            : sql->kind() == SqlError::KeyTooLarge;
}

McpToolError tool_error_from_mem_error(const MemError& error) {
  if (has_long_kind(error))
    return {McpToolError::InvalidArguments, fmt::format("kind is too long: {}", error.what())};
  return {concerns_the_caller(error) ? McpToolError::Failed : McpToolError::Internal, error.what()};
}

JsonObject run(const McpTool& tool, const McpToolContext& context, const JsonObject& arguments) {
  try {
    return with_mem_errors([&] { return tool.call(context, arguments); });
  } catch (const MemError& error) {
    throw tool_error_from_mem_error(error);
  }
}

JsonObject text_block(Text text) { return {{"text", std::move(text)}, {"type", "text"}}; }

// Clients that know nothing of structured content read the same as text.
JsonObject tool_result(const McpTool& tool, JsonValue structured) {
  JsonArray content = tool.resource_links ? tool.resource_links(structured.object()) : JsonArray();
  content.insert(content.begin(), text_block(Text::secret(view(render_secret_json(structured)))));
  JsonObject result;
  result.set("content", std::move(content));
  result.set("isError", false);
  result.set("structuredContent", std::move(structured));
  return result;
}

}  // namespace

McpToolSet::McpToolSet(std::span<const McpTool* const> tools) : tools_(tools) {
  list_.set("tools", make_json_array(tools, definition));
}

JsonObject McpToolSet::call(const McpToolContext& context, const JsonValue& params) const {
  const std::optional<Text> name = find_string(params, "name");
  if (!name) throw McpError(McpError::InvalidParams, "tools/call requires a tool name");
  if (!is_absent_or(params, "arguments", JsonValue::Object))
    throw McpError(McpError::InvalidParams, "tools/call arguments must be an object");
  const McpTool& tool = find(*name);
  const JsonValue* arguments = params.find("arguments");
  const JsonObject none;
  try {
    return tool_result(tool, run(tool, context, arguments ? arguments->object() : none));
  } catch (const McpToolError& error) {
    if (error.kind() != McpToolError::Internal)
      return {{"content", JsonArray{text_block(error.message())}}, {"isError", true}};
    tell_operator("internal tool failure: " + error.message().str());
    throw McpError::internal();
  }
}

const McpTool& McpToolSet::find(std::string_view name) const {
  for (const McpTool* tool : tools_)
    if (tool->name == name) return *tool;
  throw McpError(McpError::InvalidParams, "unknown tool: " + std::string(name));
}

}  // namespace vorlane
