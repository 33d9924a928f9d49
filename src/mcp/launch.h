#pragma once

#include <span>
#include <string>

namespace vorlane {

// The MCP server as a program: serves one region of a database over standard input and output, until the
// input ends. Takes the words after the name of the program. Returns 0, or 1 when it has told standard error
// of a failure.
int mcp_main(std::span<const std::string> words);

}  // namespace vorlane
