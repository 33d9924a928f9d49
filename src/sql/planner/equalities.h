#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "sql/eval/column_scope.h"
#include "sql/tree/expr.h"

namespace vorlane {

// The condition if it is an `=`, else null.
const BinaryExpr* as_equality(const Expr& condition);

// Whether two equalities say the same. Which operand comes first may decide how texts compare.
bool are_same(const BinaryExpr& one, const BinaryExpr& other, const ColumnScope& scope = {});

// Those that are true wherever a condition is.
std::vector<const BinaryExpr*> find_equalities(const Expr& condition);

// Whether an operand is compared byte by byte with a column of that kind.
bool is_bytewise(const Expr& operand);

// What a condition says is equal, as `a = b`, `NOT a <> b` and `a IS NOT DISTINCT FROM b` do.
struct EqualSides {
  const Expr &left, &right;
  bool counts_null = false;  // two NULLs are equal
};
std::optional<EqualSides> find_equal_sides(const Expr& condition);

// What is true for the same rows, with `=` where the text says that in other words. Whoever looks for
// partners of a row so finds one form of all:
//
//   a.id IN (b.x, b.y)              a.id = b.x OR a.id = b.y
//   a.x IS NOT DISTINCT FROM b.x    a.x = b.x OR a.x IS NULL AND b.x IS NULL
//   NOT a.x <> b.x                  a.x = b.x
//
// The second is an `=` alone where one of the two is never NULL. A list of constants stays: to that, keys and
// indexes lead. It evaluates more than the condition, so that must never fail, or nobody may hear of it.
Expr with_equalities(
    Expr condition,
    const std::function<bool(const Expr&)>& is_never_null = [](const Expr&) { return false; });

}  // namespace vorlane
