#pragma once

#include <functional>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "sql/eval/column_scope.h"
#include "sql/planner/known_column.h"
#include "sql/tree/expr.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// AND evaluates both sides, except where a WHERE or HAVING has it. So a condition may only move away from
// those beside it when that cannot change which rows fail.

// Far below what LIKE refuses.
inline constexpr size_t kShortPattern = 1000;

// Whether a condition never fails, whatever the row: it compares columns and constants. Of columns that it
// knows by position, `columns` may tell more; with that, LIKE over a TEXT is safe too, and so are LOWER and
// others over the right types, and most searches that an index answers.
bool is_safe_condition(const Expr& expr, std::span<const KnownColumn> columns = {});
// The type of all that an expression gives beside NULL; ValueTag::Null where nobody knows it. Nothing: it may
// fail for some row.
std::optional<ValueTag> find_safe_type(const Expr& expr, std::span<const KnownColumn> columns);

// Whether there is a search in it, to answer which takes long without an index.
bool has_search(const Expr& condition);

// Whether it never fails if indexes answer its searches.
bool may_be_safe(const Expr& condition, std::span<const KnownColumn> columns = {});

// What is true wherever the condition is, made of those of its parts that count.
std::optional<Expr> find_part(const Expr& condition, const std::function<bool(const Expr&)>& counts);
// The same of those that never fail. Of a condition that never fails that is the whole.
std::optional<Expr> find_safe_part(const Expr& condition, std::span<const KnownColumn> columns);

// Whether it is what AND takes, whatever the row: true, false, an INTEGER or NULL. `columns` are as above.
bool is_truth_value(const Expr& expr, std::span<const KnownColumn> columns = {});

// A whole WHERE or ON may be any value, but beside other conditions it must be a truth value.
Expr as_truth_value(Expr condition);
// The same where its names mean columns of which something is known.
Expr as_truth_value(Expr condition, const ColumnScope& scope, std::span<const KnownColumn> columns);

// Some of the conditions that an AND joined, as one; there is at least one.
Expr conjoin(std::vector<Expr> conjuncts);

// The same where nobody need hear of a failure for a row that another one leaves out.
Expr all_of(std::vector<Expr> conditions);

// The second condition for those rows for which the first one is true.
Expr guard(Expr first, Expr second);

// Puts these behind what a WHERE or ON says, if there is one.
void add_conditions(std::vector<Expr> conditions, std::optional<Expr>& where);

// A WHERE or HAVING in which that decides first which cannot fail. So a row that it drops makes no error,
// whichever path leads past that row. The names are positions.
//
//   a > 0 AND 10 / a > 1                       CASE WHEN a > 0 THEN 10 / a > 1 END
//   (id = 5 AND 1 / a > 0 OR id = 7) AND f(b)  CASE WHEN id = 5 OR id = 7 THEN ... AND f(b) END, where
//                                              1 / a > 0 has a guard of its own
//
// Calls take longer than comparisons, and searches longer still, so they come between the two. A safe part
// that is known to be true may be left out: `answered`.
Expr with_safe_parts_first(Expr condition, std::span<const KnownColumn> columns,
                           const Expr* answered = nullptr);
// The same with the constants worked out, so that `a > abs($1)` cannot fail either.
Expr with_safe_parts_first(Expr condition, std::span<const KnownColumn> columns,
                           const StatementContext& context);

}  // namespace vorlane
