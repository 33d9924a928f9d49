#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ai/tools/tool.h"

namespace vorlane {

// The tools of one agent, which lists them in the order of their names. It has no lock.
class ToolRegistry {
 public:
  // Takes the place of a tool with the same name.
  void add(std::unique_ptr<Tool> tool);

  bool contains(std::string_view name) const { return tools_.contains(name); }
  std::vector<std::string> names() const;
  std::vector<ToolSpec> specs() const;

  // Nothing when there is no such tool.
  std::optional<ToolPermissions> permissions(std::string_view name) const;

  // Runs the call once, whatever the tool's permissions are. Throws a ToolError, or what `check` throws.
  std::string call(const ToolCall& call, const StopCheck& check) const;

 private:
  std::map<std::string, std::unique_ptr<Tool>, std::less<>> tools_;
};

// The tool by which a model asks for a new plan. It does nothing: the agent sees that it was called.
inline constexpr std::string_view kRequestReplan = "request_replan";
std::unique_ptr<Tool> make_request_replan_tool();

}  // namespace vorlane
