#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/stop_check.h"
#include "llm/completion.h"

namespace vorlane {

// A failure that the model is told of. Any other exception of a tool ends the run.
class ToolError : public Error {
 public:
  enum Kind : uint8_t {
    UnknownTool,
    BadArguments,  // nothing was done
    Failed,
  };

  static ToolError unknown_tool(std::string_view name) { return {UnknownTool, "unknown tool: ", name}; }
  static ToolError bad_arguments(std::string_view tool, std::string_view message) {
    return {BadArguments, "bad arguments for " + std::string(tool) + ": ", message};
  }
  static ToolError failed(std::string_view tool, std::string_view message) {
    return {Failed, "tool " + std::string(tool) + " failed: ", message};
  }

  Kind kind() const noexcept { return kind_; }

  // What what() says, but whole where a model has put a NUL byte into it.
  const Text& text() const noexcept { return text_; }

 private:
  ToolError(Kind kind, std::string lead, std::string_view rest)
      : Error(lead.append(rest)), kind_(kind), text_(lead) {}

  Kind kind_;
  Text text_;
};

struct NetworkPermission {
  std::vector<std::string> allow_domains;
};

// The roots below which a tool reads and writes.
struct FilesystemPermission {
  std::vector<std::string> read;
  std::vector<std::string> write;
};

struct ExecPermission {
  std::vector<std::string> programs;
  std::string working_dir;
  uint64_t timeout_ms;
};

// What a tool says that it touches. Paths are the bytes of the file system, and need not be UTF-8.
struct ToolPermissions {
  std::optional<NetworkPermission> network;
  std::optional<FilesystemPermission> filesystem;
  std::optional<ExecPermission> exec;
};

// Something that a model may have done. A ToolRegistry owns it, and the thread that runs the agent calls it.
class Tool {
 public:
  virtual ~Tool() = default;

  virtual ToolSpec spec() const = 0;
  virtual ToolPermissions permissions() const { return {}; }

  // The arguments are the model's, and may be anything. The result is valid UTF-8.
  virtual std::string call(const JsonValue& arguments, const StopCheck& check) = 0;
};

}  // namespace vorlane
