#pragma once

#include "sql/planner/join_draft.h"

namespace vorlane {

// Finds what leads from the rows of one source to those of another: the links, either-links and bounds of the
// plan. Equalities that follow from others lead there, too, and become conditions of their joins.
void add_links(JoinDraft& draft);

}  // namespace vorlane
