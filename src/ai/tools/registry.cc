#include "ai/tools/registry.h"

namespace vorlane {
namespace {

class RequestReplanTool : public Tool {
 public:
  ToolSpec spec() const override {
    return {kRequestReplan, "Ask the planner to revise the current plan.", JsonObject{{"type", "object"}}};
  }
  std::string call(const JsonValue&, const StopCheck&) override { return R"({"replan":true})"; }
};

}  // namespace

void ToolRegistry::add(std::unique_ptr<Tool> tool) {
  std::string name = tool->spec().name.str();
  tools_.insert_or_assign(std::move(name), std::move(tool));
}

std::vector<std::string> ToolRegistry::names() const {
  std::vector<std::string> names;
  for (const auto& [name, tool] : tools_) names.push_back(name);
  return names;
}

std::vector<ToolSpec> ToolRegistry::specs() const {
  std::vector<ToolSpec> specs;
  for (const auto& [name, tool] : tools_) specs.push_back(tool->spec());
  return specs;
}

std::optional<ToolPermissions> ToolRegistry::permissions(std::string_view name) const {
  const auto found = tools_.find(name);
  if (found == tools_.end()) return std::nullopt;
  return found->second->permissions();
}

std::string ToolRegistry::call(const ToolCall& call, const StopCheck& check) const {
  const auto found = tools_.find(call.name.view());
  if (found == tools_.end()) throw ToolError::unknown_tool(call.name);
  return found->second->call(call.arguments, check);
}

std::unique_ptr<Tool> make_request_replan_tool() { return std::make_unique<RequestReplanTool>(); }

}  // namespace vorlane
