#include "sql/tree/walk.h"

namespace vorlane::walk_detail {

namespace {

template <class Node>
bool any_expr_below(const Node& node, const ExprTest& test) {
  return any_child(node, [&](const auto& child) { return any_expr_in(child, test); });
}

}  // namespace

bool any_expr_in(const Expr& expr, const ExprTest& test) { return test(expr) || any_expr_below(expr, test); }
bool any_expr_in(const SelectStmt& select, const ExprTest& test) { return any_expr_below(select, test); }
bool any_expr_in(const SelectBody& body, const ExprTest& test) { return any_expr_below(body, test); }
bool any_expr_in(const SelectQuery& query, const ExprTest& test) { return any_expr_below(query, test); }
bool any_expr_in(const Statement& statement, const ExprTest& test) { return any_expr_below(statement, test); }

}  // namespace vorlane::walk_detail
