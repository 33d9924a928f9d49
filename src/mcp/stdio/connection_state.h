#pragma once

#include <cstdint>

#include "json/value.h"

namespace vorlane {

// Which generation of the protocol a connection speaks. Its first request decides, but `server/discover`
// leaves it open: a client may ask that and then go either way.
enum class StdioConnectionState : uint8_t {
  Fresh,
  LegacyInitialized,  // `initialize` is answered, and the client has yet to say that it is ready
  LegacyReady,
  Modern,
};

// The state once a request with a sound envelope is taken. Throws `McpError` for one that this state forbids.
StdioConnectionState state_after_request(StdioConnectionState state, const JsonValue& request);

// The same for a notification, which is never refused.
StdioConnectionState state_after_notification(StdioConnectionState state, const JsonValue& notification);

}  // namespace vorlane
