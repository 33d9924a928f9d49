#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "base/cancel.h"
#include "base/stop_check.h"
#include "json/value.h"

namespace vorlane {

// The sizes are those of a line without its end, and at least 512.
struct StdioLimits {
  uint64_t frame_limit;      // a longer line ends the connection
  uint64_t reply_limit;      // an error takes the place of a longer reply
  uint32_t tool_rate_limit;  // calls of tools in a minute, above 0
};

// Answers one request, or gives nothing when no answer is due. Runs on the worker's thread and does not
// throw.
using McpAnswer =
    std::function<std::optional<JsonValue>(const JsonValue& request, std::shared_ptr<CancelFlag> cancel)>;

// Serves one connection over two descriptors, until `input` ends or `output` fails; what is not answered by
// then is cancelled. The calling thread reads, and one worker runs the requests in the order in which they
// came. Throws `Error` when the input fails or is interrupted, ends within a line or has one that is too
// long. `check` is called before each line, for a signal that came while no read could be interrupted.
void run_stdio_server(int input, int output, const StdioLimits& limits, const McpAnswer& answer,
                      const StopCheck& check = never_stop);

}  // namespace vorlane
