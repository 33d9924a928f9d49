#pragma once

#include <functional>
#include <type_traits>
#include <variant>

#include "sql/tree/statement.h"
#include "sql/value/check_stack.h"

namespace vorlane {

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
inline constexpr bool is_any_of = (std::is_same_v<std::remove_const_t<T>, Types> || ...);

template <class T>
inline constexpr bool is_node = is_any_of<T, Expr, SelectStmt, SelectBody, SelectQuery, Statement>;

// Passes what a thing is made of to the test, through boxes, options, lists and records.
template <class Test>
struct Walk {
  Test& test;

  template <class... Things>
  bool any(Things&... things) {
    check_stack();
    return (one(things) || ...);
  }

  template <class T>
  bool one(T& thing) {
    if constexpr (is_node<T>) {
      if constexpr (std::is_invocable_r_v<bool, Test&, T&>) return test(thing);
      return false;
    } else if constexpr (requires { thing.begin(); }) {
      for (auto& item : thing)
        if (one(item)) return true;
      return false;
    } else if constexpr (requires { *thing; }) {
      return thing && one(*thing);
    } else {
      return below(thing);
    }
  }

  template <class... Types>
  bool below(std::variant<Types...>& thing) {
    return std::visit([this](auto& chosen) { return one(chosen); }, thing);
  }
  template <class... Types>
  bool below(const std::variant<Types...>& thing) {
    return std::visit([this](auto& chosen) { return one(chosen); }, thing);
  }

  // What lies below one record, whatever its type: the only list of children in the system.
  template <class T>
  bool below(T& x) {
    if constexpr (is_any_of<T, Expr, Statement, SelectBody>) return below(x.node);

    // Expressions.
    else if constexpr (is_any_of<T, BinaryExpr, IsDistinctFromExpr, QuantifiedExpr>)
      return any(x.left, x.right);
    else if constexpr (is_any_of<T, UnaryExpr, IsNullExpr, IsNotNullExpr, InSetExpr, CastExpr, CollateExpr>)
      return any(x.operand);
    else if constexpr (is_any_of<T, FunctionExpr, WindowFunctionExpr>)
      return below(*x.call);
    else if constexpr (is_any_of<T, FunctionCall>)
      return any(x.args, x.filter);
    else if constexpr (is_any_of<T, WindowCall>)
      return any(x.args) || below(x.spec);
    else if constexpr (is_any_of<T, WindowSpec>)
      return any(x.partition_by, x.order_by, x.frame);
    else if constexpr (is_any_of<T, WindowFrame>)
      return any(x.start.offset, x.end.offset);
    else if constexpr (is_any_of<T, InSubqueryExpr>)
      return any(x.operand, x.subquery);
    else if constexpr (is_any_of<T, InListExpr>)
      return any(x.operand, x.list);
    else if constexpr (is_any_of<T, ExistsExpr, ScalarSubqueryExpr>)
      return any(x.subquery);
    else if constexpr (is_any_of<T, BetweenExpr>)
      return any(x.operand, x.low, x.high);
    else if constexpr (is_any_of<T, LikeExpr>)
      return any(x.operand, x.pattern, x.escape);
    else if constexpr (is_any_of<T, CaseExpr>)
      return any(x.operand, x.branches, x.else_result);
    else if constexpr (is_any_of<T, CaseBranch>)
      return any(x.condition, x.result);
    else if constexpr (is_any_of<T, CoalesceExpr>)
      return any(x.operands);
    else if constexpr (is_any_of<T, ArrayLiteralExpr>)
      return any(x.elements);

    // Queries.
    else if constexpr (is_any_of<T, SelectQuery>)
      return any(x.ctes, x.body);
    else if constexpr (is_any_of<T, CteDefinition>)
      return any(x.body);
    else if constexpr (is_any_of<T, CompoundSelect>)
      return any(x.left, x.right, x.order_by, x.limit, x.offset);
    else if constexpr (is_any_of<T, SelectStmt>)
      return any(x.columns, x.from, x.joins, x.where_clause, x.group_by, x.having, x.order_by, x.limit,
                 x.offset);
    else if constexpr (is_any_of<T, SelectColumn>)
      return x.kind == SelectColumn::Expression && any(x.expr);
    else if constexpr (is_any_of<T, FromItem>)
      return any(x.args, x.subquery, x.json_table);
    else if constexpr (is_any_of<T, DerivedTable>)
      return any(x.query);
    else if constexpr (is_any_of<T, JsonTableSpec>)
      return any(x.source);
    else if constexpr (is_any_of<T, JoinClause>)
      return any(x.source, x.on_clause);
    else if constexpr (is_any_of<T, OrderByItem>)
      return any(x.expr);

    // Statements that change rows.
    else if constexpr (is_any_of<T, InsertStmt>)
      return any(x.source, x.on_conflict, x.returning);
    else if constexpr (is_any_of<T, OnConflictClause>)
      return any(x.update);
    else if constexpr (is_any_of<T, DoUpdate>)
      return any(x.assignments, x.where_clause);
    else if constexpr (is_any_of<T, UpdateStmt>)
      return any(x.assignments, x.where_clause, x.returning);
    else if constexpr (is_any_of<T, DeleteStmt>)
      return any(x.where_clause, x.returning);
    else if constexpr (is_any_of<T, Assignment>)
      return any(x.value);

    // Statements that change the schema.
    else if constexpr (is_any_of<T, CreateTableStmt>)
      return any(x.columns, x.check_constraints);
    else if constexpr (is_any_of<T, ColumnSpec>)
      return any(x.default_value, x.check, x.generated);
    else if constexpr (is_any_of<T, TableCheckConstraint>)
      return any(x.condition);
    else if constexpr (is_any_of<T, StoredExpr>)
      return any(x.expr);
    else if constexpr (is_any_of<T, IndexKeySpec>)
      return any(x.value);
    else if constexpr (is_any_of<T, CreateIndexStmt>)
      return any(x.keys, x.predicate);
    else if constexpr (is_any_of<T, CreateMatviewStmt>)
      return any(x.select_parsed);
    else if constexpr (is_any_of<T, CreateTriggerStmt>)
      return any(x.when, x.body);
    else if constexpr (is_any_of<T, AlterTableStmt>)
      return below(x.op);
    else if constexpr (is_any_of<T, AddColumn>)
      return any(x.column, x.further_checks);
    else if constexpr (is_any_of<T, ExplainStmt>)
      return any(x.inner);
    else
      return false;
  }
};

}  // namespace walk_detail

template <class Node, class Test>
bool any_child(Node& node, Test&& test) {
  walk_detail::Walk<std::remove_reference_t<Test>> walk{test};
  if constexpr (walk_detail::is_node<Node>)
    return walk.below(node);
  else
    return walk.any(node);
}

template <class Node, class Visit>
void for_each_child(Node& node, Visit&& visit) {
  any_child(
      node, [&]<class Child>(Child & child) requires std::is_invocable_v<Visit&, Child&> {
        visit(child);
        return false;
      });
}

namespace walk_detail {

// The walk through all depths is compiled once, and not for each lambda that asks something.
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
