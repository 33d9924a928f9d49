#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace vorlane {

enum class RegionMode : uint8_t { Encrypted, Plaintext };

// What the command line of the server says.
struct McpLaunchOptions {
  std::string db;
  std::string region = "default";
  std::string embedder;
  RegionMode region_mode = RegionMode::Encrypted;
  uint32_t tool_rate_limit = 120;  // calls in a minute
  bool allow_protected_memory_erasure = false;
};

// Takes the words after the name of the program. Throws `Error` for the first that is wrong, and for what
// this build cannot do.
McpLaunchOptions parse_mcp_command_line(std::span<const std::string> words);

}  // namespace vorlane
