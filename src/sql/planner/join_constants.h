#pragma once

#include <cstdint>

#include "sql/planner/join_draft.h"

namespace vorlane {

// A condition may say what a column equals in all rows of its source. A link hands that on to the table whose
// key it is:
//
//   before  FROM (post p WHERE p.member = 7) JOIN member m ON m.id = p.member
//   after   FROM (post p WHERE p.member = 7) JOIN (member m WHERE m.id = 7) ON m.id = p.member
void pass_constants_on(JoinDraft& draft);

// Hands on a condition on several sources to one that has all it reads, since the rest is equal or a
// constant:
//
//   before  FROM post p JOIN member m ON m.id = p.member AND (m.id < 9 OR p.member = 12)
//   after   FROM (post p WHERE p.member < 9 OR p.member = 12) JOIN (member m WHERE ...) ON ...
void pass_conditions_on(JoinDraft& draft);

// Drops the links that say no more than the conditions on their two sources. `may_multiply` still needs them.
void drop_needless_links(JoinDraft& draft);

// The type of what a constant gives; ValueTag::Null also where it fails.
ValueTag type_in_run(const Expr& constant, const StatementContext& context);

// Whether all rows of the block have the same value there. That may hang on the type of a parameter, which
// the plan then remembers.
bool is_same_in_all_rows(JoinDraft& draft, uint32_t column);

}  // namespace vorlane
