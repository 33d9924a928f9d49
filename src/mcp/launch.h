#pragma once

#include <span>
#include <string>

#include "base/stop_check.h"

namespace vorlane {

// The MCP server as a program: serves one region of a database over standard input and output, until the
// input ends. Takes the words after the name of the program. Returns 0, or 1 when it has told standard error
// of a failure, which may be what `check` threw.
int mcp_main(std::span<const std::string> words, const StopCheck& check = never_stop);

}  // namespace vorlane
