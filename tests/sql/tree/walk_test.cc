#include "sql/tree/walk.h"
#include "sql/value/value_set.h"

#include <gtest/gtest.h>

namespace vorlane {
namespace {

Expr column(const char* name) { return ColumnExpr{name}; }

// SELECT f(a) + b, (SELECT c) FROM t ORDER BY d
SelectStmt example() {
  SelectStmt inner;
  inner.columns.push_back({.kind = SelectColumn::Expression, .expr = column("c"), .alias = {}});
  SelectStmt select;
  select.columns.push_back({.kind = SelectColumn::Expression,
                            .expr = binary(function("f", {column("a")}), BinOp::Add, column("b")),
                            .alias = {}});
  select.columns.push_back({.kind = SelectColumn::Expression,
                            .expr = ScalarSubqueryExpr{make_box<SelectStmt>(inner)},
                            .alias = {}});
  select.order_by.push_back(
      {.expr = column("d"), .output_name = {}, .output_ordinal = {}, .nulls_first = {}});
  return select;
}

struct ColumnNames {
  std::string names;
  bool enter_subqueries;

  void operator()(const Expr& expr) {
    if (const auto* found = expr.as<ColumnExpr>()) names += found->name.str();
    for_each_child(expr, *this);
  }
  void operator()(const SelectStmt& select) {
    if (enter_subqueries) for_each_child(select, *this);
  }
};

TEST(Walk, VisitsInOrderAndMayChange) {
  SelectStmt select = example();
  ColumnNames all{"", true}, outer{"", false};
  for_each_child(std::as_const(select), all);
  for_each_child(std::as_const(select), outer);
  EXPECT_EQ(all.names, "abcd");
  EXPECT_EQ(outer.names, "abd");

  const SelectStmt before = select;
  EXPECT_EQ(before, select);
  for_each_child(select, [](Expr& expr) { expr = column("x"); });
  EXPECT_NE(before, select);
  ColumnNames changed{"", true};
  for_each_child(std::as_const(select), changed);
  EXPECT_EQ(changed.names, "xxx");
  EXPECT_TRUE(any_child(select, [](const Expr& expr) { return expr.kind() == ExprKind::Column; }));
}

TEST(Expr, CopiesAreIndependent) {
  const auto values = std::make_shared<ValueSet>(Row{Value::integer(1)}, nullptr);
  const Expr original = InSetExpr{boxed(column("a")), values, kIntegerFamily, true, false, Collation::NoCase};
  Expr copy = original;
  EXPECT_EQ(copy, original);
  *copy.as<InSetExpr>()->operand = column("b");
  EXPECT_NE(copy, original);
}

}  // namespace
}  // namespace vorlane
