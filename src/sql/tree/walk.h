#pragma once

#include <functional>
#include <type_traits>

#include "sql/tree/query.h"

namespace vorlane {

struct Statement;

// The one walk over expressions and statements. `any_child(node, test)` calls `test` for what stands directly
// below a node, in the order of the text, until one call answers true, and says whether one did;
// `for_each_child` visits all. Below a node stand an Expr, SelectStmt, SelectBody, SelectQuery or Statement.
// A test that does not take one of these is not asked about it, so a walk that must not enter subqueries
// simply takes expressions only:
//
//   bool has_parameter(const Expr& expr) {
//     return expr.as<ParameterExpr>() || any_child(expr, has_parameter);
//   }
//
// A node that is not const hands out children that may be changed. A part of a node will do as well, such as
// a list of expressions or one that may be missing: its children are what it holds. A walk that comes near
// the end of the stack fails (`check_stack`).

namespace walk_detail {

template <class T, class... Types>
inline constexpr bool is_any_of = (std::is_same_v<T, Types> || ...);

template <class T>
inline constexpr bool is_node = is_any_of<T, Expr, SelectStmt, SelectBody, SelectQuery, Statement>;

// Hands the children of a node to a test. The walk knows no more of the test than this, so it is compiled
// once, and not for each of the hundred lambdas that ask something.
class ChildVisitor {
 public:
  virtual bool visit(Expr& child) = 0;
  virtual bool visit(SelectStmt& child) = 0;
  virtual bool visit(SelectBody& child) = 0;
  virtual bool visit(SelectQuery& child) = 0;
  virtual bool visit(Statement& child) = 0;

 protected:
  ~ChildVisitor() = default;
};

template <class Test, bool kIsConst>
class TestVisitor final : public ChildVisitor {
 public:
  explicit TestVisitor(Test& test) noexcept : test_(test) {}

  bool visit(Expr& child) override { return ask(child); }
  bool visit(SelectStmt& child) override { return ask(child); }
  bool visit(SelectBody& child) override { return ask(child); }
  bool visit(SelectQuery& child) override { return ask(child); }
  bool visit(Statement& child) override { return ask(child); }

 private:
  template <class Node>
  bool ask(Node& node) {
    using Child = std::conditional_t<kIsConst, const Node, Node>;
    if constexpr (std::is_invocable_r_v<bool, Test&, Child&>) return test_(static_cast<Child&>(node));
    return false;
  }

  Test& test_;
};

// For the nodes and for those parts of them that somebody asks about. walk.cc lists these: what is missing
// there is an undefined reference.
template <class Node>
bool any_below(Node& node, ChildVisitor& visitor);

}  // namespace walk_detail

template <class Node, class Test>
bool any_child(Node& node, Test&& test) {
  walk_detail::TestVisitor<std::remove_reference_t<Test>, std::is_const_v<Node>> visitor(test);
  return walk_detail::any_below(const_cast<std::remove_const_t<Node>&>(node), visitor);
}

template <class Node, class Visit>
void for_each_child(Node& node, Visit&& visit) {
  // Clang leaves out functions that it first needs while it deduces what a lambda returns. So it is told.
  any_child(node,
            [&]<class Child>(Child& child) -> bool
              requires std::is_invocable_v<Visit&, Child&>
            {
              visit(child);
              return false;
            });
}

namespace walk_detail {

// The walk through all depths, which is compiled once as well.
using ExprTest = std::function<bool(const Expr&)>;

bool any_expr_in(const Expr& expr, const ExprTest& test);
bool any_expr_in(const SelectStmt& select, const ExprTest& test);
bool any_expr_in(const SelectBody& body, const ExprTest& test);
bool any_expr_in(const SelectQuery& query, const ExprTest& test);
bool any_expr_in(const Statement& statement, const ExprTest& test);

}  // namespace walk_detail

// Whether the test holds for an expression, or for one at any depth below the node, subqueries included. It
// is asked about each node before its children.
template <class Node, class Test>
bool any_expr(const Node& node, Test&& test) {
  const walk_detail::ExprTest any_test = std::ref(test);
  if constexpr (walk_detail::is_node<Node>)
    return walk_detail::any_expr_in(node, any_test);
  else
    return any_child(node, [&](const auto& child) { return walk_detail::any_expr_in(child, any_test); });
}

}  // namespace vorlane
