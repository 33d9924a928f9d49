#include "mcp/command_line.h"

#include <optional>

#include "base/error.h"
#include "base/parse_unsigned.h"
#include "base/utf8.h"

namespace vorlane {
namespace {

using Words = std::span<const std::string>;

// The value of an option is the next word, even one that begins with hyphens.
const std::string& take_value(Words& words, const char* missing) {
  if (words.empty()) throw Error(missing);
  const std::string& word = words.front();
  words = words.subspan(1);
  return word;
}

RegionMode take_region_mode(Words& words) {
  const std::string refusal = "--region-mode must be encrypted|plaintext, got ";
  const std::string& word = take_value(words, (refusal + "(nothing)").c_str());
  if (word == "encrypted") return RegionMode::Encrypted;
  if (word == "plaintext") return RegionMode::Plaintext;
  throw Error(refusal + word);
}

uint32_t take_rate_limit(Words& words) {
  const std::string& word = take_value(words, "--tool-rate-limit needs calls per minute");
  const uint32_t limit = parse_unsigned<uint32_t>(word).value_or(0);
  if (limit == 0) throw Error("--tool-rate-limit must be a positive integer");
  return limit;
}

Error no_downloads(const std::string& word) {
  return Error(word + " is not available: this build has no model-download support");
}

Error unknown_option(const std::string& word) {
  if (word == "--models-dir") return no_downloads(word);
  if (word == "--reranker" || word == "--model-dir" || word == "--reranker-dir")
    return Error(word + " is not available: this build has no semantic-embedding or reranking support");
  return Error("unknown argument: " + word);
}

void check_values(const McpLaunchOptions& options) {
  if (options.embedder.empty()) throw Error("--embedder needs a non-empty name");
  if (trim_white_space(options.db).empty()) throw Error("--db needs a non-empty path");
  if (trim_white_space(options.region).empty()) throw Error("--region needs a non-empty name");
  if (options.embedder != "mock")
    throw Error("embedder '" + options.embedder +
                "' is not available: this build has only the mock embedder");
}

}  // namespace

McpLaunchOptions parse_mcp_command_line(Words words) {
  if (!words.empty() && words.front() == "pull") throw no_downloads("pull");
  McpLaunchOptions options;
  std::optional<std::string> db;
  std::optional<std::string> embedder;
  while (!words.empty()) {
    const std::string& option = words.front();
    words = words.subspan(1);
    if (option == "--db")
      db = take_value(words, "--db needs a path");
    else if (option == "--region")
      options.region = take_value(words, "--region needs a name");
    else if (option == "--region-mode")
      options.region_mode = take_region_mode(words);
    else if (option == "--embedder")
      embedder = take_value(words, "--embedder needs a name");
    else if (option == "--tool-rate-limit")
      options.tool_rate_limit = take_rate_limit(words);
    else if (option == "--allow-protected-memory-erasure")
      options.allow_protected_memory_erasure = true;
    else
      throw unknown_option(option);
  }
  if (!db) throw Error("--db <path> is required");
  if (!embedder)
    throw Error(
        "--embedder <name> is required; choose a semantic model or pass --embedder mock explicitly for "
        "keyword-only recall");
  options.db = *db;
  options.embedder = trim_white_space(*embedder);
  check_values(options);
  return options;
}

}  // namespace vorlane
