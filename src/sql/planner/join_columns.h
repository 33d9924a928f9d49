#pragma once

#include "sql/planner/join_draft.h"

namespace vorlane {

// Finds which columns anybody reads: of each source, and when all is joined. Their names go from the draft to
// the plan, so whoever looks for a name comes before.
void choose_columns(JoinDraft& draft);

}  // namespace vorlane
