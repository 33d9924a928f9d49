#pragma once

#include <vector>

#include "sql/planner/join_draft.h"

namespace vorlane {

// Where WHERE lets only those rows pass that have no partner in a table, it is enough to know whether a row
// has one:
//
//   FROM entry e LEFT JOIN entry n ON n.diary = e.diary AND n.day > e.day WHERE n.id IS NULL
//
// So the join drops those that have one (`drops_partners`). If any entry of the diary is later, the last one
// is: this also finds the comparison for which the ends tell (`JoinCondition::ends_tell`). `where` is what
// `read_conditions` has made of WHERE; the conditions of the joins have moved.
void find_missing_partners(JoinDraft& draft, const std::vector<JoinCondition>& where);

}  // namespace vorlane
