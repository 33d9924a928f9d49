#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/error.h"
#include "json/value.h"

namespace vorlane {

class MemoryEngine;

// What tools and resources work on. Whoever launches the server keeps all of it alive.
struct McpToolContext {
  MemoryEngine* memory;  // may be null for those who only have arguments tested
  std::string_view region;
  bool allow_protected_memory_erasure;

  MemoryEngine& engine() const {
    VORLANE_CHECK(memory != nullptr, "the server has no memory engine");
    return *memory;
  }
};

// Why a call of a tool has no result.
class McpToolError : public Error {
 public:
  enum Kind : uint8_t {
    InvalidArguments,
    Failed,    // the engine refused, and the caller can do something about it
    Internal,  // only the operator reads the message
  };

  McpToolError(Kind kind, const std::string& message) : Error(message), kind_(kind), message_(message) {}

  Kind kind() const noexcept { return kind_; }
  const Text& message() const noexcept { return message_; }  // whole, where what() ends at a NUL

 private:
  Kind kind_;
  Text message_;
};

// What a client may assume of a tool, for instance to ask its user first.
struct McpToolHints {
  bool read_only = false;
  std::optional<bool> destructive = {};  // says nothing of a tool that only reads
  bool idempotent = false;
  bool open_world = false;
};

inline constexpr McpToolHints kReadOnlyHints = {.read_only = true, .idempotent = true};

// A tool has no state, so it is a constant. Its call throws `McpToolError`, or whatever the engine does.
struct McpTool {
  std::string_view name;
  std::string_view description;
  McpToolHints hints;
  JsonObject (*input_schema)();
  JsonObject (*output_schema)();
  JsonObject (*call)(const McpToolContext& context, const JsonObject& arguments);
  JsonArray (*resource_links)(const JsonObject& result) = nullptr;
};

// The tools of a server, and the two methods of the protocol about them. It never changes.
class McpToolSet {
 public:
  explicit McpToolSet(std::span<const McpTool* const> tools);

  // The result of `tools/list`.
  const JsonObject& list() const noexcept { return list_; }

  // The result of `tools/call`, which tells of the tool's refusals as well. Throws `McpError`.
  JsonObject call(const McpToolContext& context, const JsonValue& params) const;

 private:
  const McpTool& find(std::string_view name) const;

  std::span<const McpTool* const> tools_;
  JsonObject list_;
};

}  // namespace vorlane
