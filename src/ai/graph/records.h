#pragma once

#include <optional>
#include <vector>

#include "base/text.h"

namespace vorlane {

// What an agent is asked for.
struct Goal {
  Text prompt;
  std::vector<Text> acceptance_criteria;
  std::vector<Text> constraints;
  std::optional<Text> target;
};

// An observation, or what a tool returned.
struct Evidence {
  Text source;
  Text content;
};

}  // namespace vorlane
