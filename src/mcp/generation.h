#pragma once

#include <cstdint>
#include <string_view>

#include "json/value.h"

namespace vorlane {

// The two ways in which the protocol is spoken. The functions here take the `params` of a request, null when
// it has none, and refuse it with an `McpError`.
enum class McpGeneration : uint8_t {
  Legacy,  // the version is agreed on once, by `initialize`
  Modern,  // every request names it, and describes its client
};

// Whether a request claims to be modern, rightly or not.
bool has_modern_metadata(const JsonValue& params);

// Tells the generation of a request, and tests the metadata of a modern one.
McpGeneration parse_request_meta(std::string_view method, const JsonValue& params);

// Tests what a modern client adds when it sends a request again, with the answers that a server asked for.
void request_state_check(const JsonValue& params);

// The results of `initialize` and `server/discover`. A version that the server does not know is no error: the
// answer names the newest legacy one, and the client decides.
JsonObject handle_initialize(const JsonValue& params);
JsonObject discover_result();

// For whom and how long a modern client may keep a result.
enum class McpCaching : uint8_t { Unsaid, Public, Private };

// The result with what a modern one carries beside its own members.
JsonObject result_metadata(JsonObject result, McpCaching caching);

}  // namespace vorlane
