#pragma once

#include <cstddef>
#include <vector>

#include "ai/graph/records.h"
#include "json/value.h"

namespace vorlane {

// What is made of the arguments of `submit_plan`. Models often write a member as the text of its JSON, and
// what is of no use is left out.

// Only a plan with no goal at all is an AgentError.
Goal read_planned_goal(const JsonValue& plan);

struct PlannedTask {
  Text description;
  std::vector<size_t> deps;  // positions of earlier tasks in the same list
};

std::vector<PlannedTask> read_planned_tasks(const JsonValue& plan);

}  // namespace vorlane
