#pragma once

#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>

#include "ai/tools/registry.h"

namespace vorlane {

// What the constraints of a goal say of tools in so many words: "read-only" and the like, and "only use" or
// "only the" with the names of tools. The registry outlives it.
class ToolRules {
 public:
  ToolRules(const ToolRegistry& tools, std::span<const Text> constraints);

  // Never a tool that is not registered.
  bool allows(std::string_view tool) const;

 private:
  const ToolRegistry& tools_;
  bool read_only_ = false;
  std::optional<std::set<std::string, std::less<>>> allowed_;  // nothing: no constraint lists tools
};

// Whether it stores memories, writes files or runs programs, as far as it says so.
bool has_effects(const ToolRegistry& tools, std::string_view tool);

}  // namespace vorlane
