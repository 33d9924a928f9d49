#pragma once

#include <string_view>

namespace vorlane {

// What a model refuses, as far as its name tells. A request that lacks such a part is a little less than what
// was asked for; one that is refused is lost.
struct ModelRefusals {
  bool temperature = false;
  bool forced_tool = false;           // to be told that it must call one; the agent's prompts say it, too
  bool reasoning_with_tools = false;  // it takes tools only when it is told not to reason
};

ModelRefusals refusals_of(std::string_view model) noexcept;

}  // namespace vorlane
