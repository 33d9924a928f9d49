#pragma once

#include "json/value.h"

namespace vorlane {

// Whether what a client says of itself has the shape that the protocol gives it. The server makes no other
// use of it, and lets pass the members that it does not know.

bool validate_client_info(const JsonValue& info);
bool validate_client_capabilities(const JsonValue& capabilities);
bool valid_log_level(const JsonValue& level);

}  // namespace vorlane
