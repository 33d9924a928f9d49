#include "sql/tree/walk.h"

#include <optional>
#include <variant>
#include <vector>

#include "sql/tree/statement.h"
#include "sql/value/check_stack.h"

namespace vorlane::walk_detail {
namespace {

// Passes what a thing is made of to the visitor, through boxes, options, lists and records.
struct Walk {
  ChildVisitor& visitor;

  template <class... Things>
  bool any(Things&... things) {
    check_stack();
    return (one(things) || ...);
  }

  template <class T>
  bool one(T& thing) {
    if constexpr (is_node<T>) {
      return visitor.visit(thing);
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
    else if constexpr (is_any_of<T, AllOfExpr>)
      return any(x.conditions);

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

template <class Node>
bool any_expr_below(const Node& node, const ExprTest& test) {
  return any_child(node, [&](const auto& child) { return any_expr_in(child, test); });
}

}  // namespace

template <class Node>
bool any_below(Node& node, ChildVisitor& visitor) {
  Walk walk{visitor};
  if constexpr (is_node<Node>)
    return walk.below(node);
  else
    return walk.any(node);
}

template bool any_below(Expr&, ChildVisitor&);
template bool any_below(SelectStmt&, ChildVisitor&);
template bool any_below(SelectBody&, ChildVisitor&);
template bool any_below(SelectQuery&, ChildVisitor&);
template bool any_below(Statement&, ChildVisitor&);

template bool any_below(CompoundSelect&, ChildVisitor&);
template bool any_below(FromItem&, ChildVisitor&);
template bool any_below(decltype(InsertStmt::source)&, ChildVisitor&);
template bool any_below(std::optional<Expr>&, ChildVisitor&);
template bool any_below(std::optional<OnConflictClause>&, ChildVisitor&);
template bool any_below(std::optional<StoredExpr>&, ChildVisitor&);
template bool any_below(std::optional<std::vector<Expr>>&, ChildVisitor&);
template bool any_below(std::vector<Assignment>&, ChildVisitor&);
template bool any_below(std::vector<Expr>&, ChildVisitor&);
template bool any_below(std::vector<OrderByItem>&, ChildVisitor&);
template bool any_below(std::vector<SelectColumn>&, ChildVisitor&);
template bool any_below(std::vector<TableCheckConstraint>&, ChildVisitor&);
template bool any_below(std::vector<std::vector<Expr>>&, ChildVisitor&);

bool any_expr_in(const Expr& expr, const ExprTest& test) { return test(expr) || any_expr_below(expr, test); }
bool any_expr_in(const SelectStmt& select, const ExprTest& test) { return any_expr_below(select, test); }
bool any_expr_in(const SelectBody& body, const ExprTest& test) { return any_expr_below(body, test); }
bool any_expr_in(const SelectQuery& query, const ExprTest& test) { return any_expr_below(query, test); }
bool any_expr_in(const Statement& statement, const ExprTest& test) { return any_expr_below(statement, test); }

}  // namespace vorlane::walk_detail
