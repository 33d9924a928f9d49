#include "ai/run/tool_rules.h"

#include <algorithm>
#include <initializer_list>

#include "ai/tools/memory.h"
#include "base/ascii.h"

namespace vorlane {
namespace {

bool mentions(std::string_view text, std::initializer_list<std::string_view> phrases) {
  return std::ranges::any_of(phrases,
                             [&](std::string_view phrase) { return text.find(phrase) != text.npos; });
}

}  // namespace

ToolRules::ToolRules(const ToolRegistry& tools, std::span<const Text> constraints) : tools_(tools) {
  for (const Text& constraint : constraints) {
    const std::string text = ascii_lower(constraint);
    if (mentions(text, {"read-only", "read only", "readonly", "no write", "no_write", "no mem_remember"}))
      read_only_ = true;
    if (!mentions(text, {"only use", "only the"})) continue;
    if (!allowed_) allowed_.emplace();
    for (const std::string& name : tools.names())
      if (mentions(text, {ascii_lower(name)})) allowed_->insert(name);
  }
}

bool ToolRules::allows(std::string_view tool) const {
  if (!tools_.contains(tool)) return false;
  if (allowed_ && !allowed_->contains(tool)) return false;
  return !read_only_ || !has_effects(tools_, tool);
}

bool has_effects(const ToolRegistry& tools, std::string_view tool) {
  if (tool == kMemRemember) return true;
  const std::optional<ToolPermissions> declared = tools.permissions(tool);
  return declared && (declared->exec || (declared->filesystem && !declared->filesystem->write.empty()));
}

}  // namespace vorlane
