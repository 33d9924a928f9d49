#pragma once

#include <optional>

#include "sql/planner/join_draft.h"

namespace vorlane {

// The source whose first rows make the first rows of the block, or its first groups. Nothing where there is
// none, or where another row may fail before the block has found its first ones.
std::optional<JoinPlan::FirstRows> find_first_rows(JoinDraft& draft);

}  // namespace vorlane
