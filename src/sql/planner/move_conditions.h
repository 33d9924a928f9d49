#pragma once

#include <vector>

#include "sql/planner/join_draft.h"

namespace vorlane {

// Moves each condition to where it first can be tested:
//
//   before  FROM a, b WHERE a.x = b.x AND a.n > 5 AND 1 / b.n > 0
//   after   FROM (a WHERE a.n > 5) JOIN b ON a.x = b.x WHERE 1 / b.n > 0
//
// The division may fail, so it stays. `where` has what `read_conditions` has made of WHERE.
void move_conditions(JoinDraft& draft, std::vector<JoinCondition> where);

// Takes a condition on the rows that a join makes to where all its sources are together first. False when an
// outer join on the way would make another thing of it.
bool move_down(JoinDraft& draft, JoinCondition& condition, uint32_t join);

// When all have moved: those that are tested as a source is read become its WHERE.
void settle_conditions(JoinDraft& draft);

}  // namespace vorlane
