#pragma once

#include <optional>

#include "json/value.h"
#include "mcp/tool.h"

namespace vorlane {

// What all requests of a connection share.
struct McpServer {
  McpToolSet tools;
  McpToolContext context;
};

// Runs one request and gives its reply, whatever goes wrong. A notification is not run and has none.
// `initialize` belongs to the connection, which answers it itself.
std::optional<JsonValue> dispatch_request(const McpServer& server, const JsonValue& message);

}  // namespace vorlane
