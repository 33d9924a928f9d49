#pragma once

#include <optional>
#include <utility>

#include "sql/eval/column_scope.h"
#include "sql/executor/query_context.h"
#include "sql/tree/expr.h"

namespace vorlane {

class SubqueryPlan;

// The SELECT block that a node asks which is_subquery.
SelectStmt& subquery_of(Expr& expr);

// Whether a value is among those of a subquery. IN and `= ANY` ask that, NOT IN and `<> ALL` whether it is
// not.
struct MemberTest {
  const Expr& operand;
  const SelectStmt& subquery;
  bool negated;
};
std::optional<MemberTest> as_member_test(const Expr& expr);

// How an operand is compared with the rows of a subquery: IN is = ANY.
std::pair<BinOp, Quantifier> comparison_of(const Expr& expr);

// Keeps a subquery from making rows that nobody looks at: EXISTS asks for one, a scalar subquery must not
// have two.
void limit_rows(Expr& expr);

// Runs the subquery of a node and gives the node that stands for it with the result: a constant for EXISTS
// and for a scalar subquery, a set for IN, an array for ANY and ALL. Operands stay as they are. Fails with
// `SubqueryMultipleColumns` and `SubqueryMultipleRows`. `around` are the columns of the rows for which the
// node is evaluated, or null where nobody knows them.
Expr run_subquery(const QueryContext& queries, Expr& expr, const ColumnScope* around = nullptr);
// The same with the plan of the node's subquery.
Expr run_subquery(SubqueryPlan& plan, const Expr& expr);

// The same for an IN, `= ANY` or the like that compares one known value, as a NEW in a trigger: it reads only
// the rows that equal this or are NULL. Nothing unless keys lead to them, and no other row can fail.
//
//   NEW.author IN (SELECT id FROM member)
std::optional<Expr> look_up_member(const QueryContext& queries, const Expr& expr, const ColumnScope* around);

// The values of the only column of a subquery as an array.
BoundColumnExpr run_subquery_as_array(SubqueryPlan& plan);

}  // namespace vorlane
