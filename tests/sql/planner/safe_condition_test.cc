#include "sql/planner/safe_condition.h"

#include <gtest/gtest.h>

#include <cmath>
#include <utility>

#include "sql/eval/cast.h"
#include "sql/eval/eval.h"
#include "sql/tree/expr_text.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/functions.h"
#include "sql/value/sql_error.h"
#include "support/random_value.h"

namespace vorlane {
namespace {

using enum ValueTag;

constexpr ValueTag kTypes[] = {Integer, Real,      Text,     Blob, Boolean, Time,
                               Date,    Timestamp, Interval, Json, Jsonb};
const Value kEdges[] = {
    Value(),
    Value::integer(INT64_MIN),
    Value::integer(INT64_MAX),
    Value::integer(0),
    Value::real(NAN),
    Value::real(INFINITY),
    Value::real(-0.0),
    Value::real(1e308),
    Value::text(""),
    Value::text("infinity"),
    Value::text("né"),
    Value::blob("\xFF"),
    Value::time(kMicrosPerDay),
    Value::date(kDateInfinity),
    Value::date(kDateMinusInfinity),
    Value::date(kDateInfinity - 1),
    Value::date(kDateMinusInfinity + 1),
    Value::timestamp(kTimestampInfinity),
    Value::timestamp(kTimestampMinusInfinity),
    Value::timestamp(kTimestampInfinity - 1),
    Value::timestamp(kTimestampMinusInfinity + 1),
    Value::interval({INT32_MIN, INT32_MIN, INT64_MIN}),
    *coerce_to(Value::text("null"), Jsonb),
    *coerce_to(Value::text("\"a\""), Jsonb),
    *coerce_to(Value::text("[null, 1e300, \"year\"]"), Jsonb),
    *coerce_to(Value::text(R"({"": {"year": {}}, "year": [[]], "a": null})"), Jsonb),
    *coerce_to(Value::text(std::string(100, '[') + std::string(100, ']')), Jsonb),
};
const Value kConstants[] = {Value::text("year"), Value::text("a"), Value::integer(2), Value::real(0.5)};

// Puts operands into every operator, cast and function, and works out for many rows what a plan believes
// never to fail.
class SafeOperands {
 public:
  SafeOperands() {
    for (const ValueTag type : kTypes) columns_.push_back({.made_type = type});
    while (rows_.size() < 50) {
      Row& row = rows_.emplace_back();
      for (const ValueTag type : kTypes) row.push_back(value_of(type));
    }
  }

  std::vector<Expr> columns() const {
    std::vector<Expr> columns;
    while (columns.size() < columns_.size())
      columns.push_back(InputRefExpr{static_cast<uint32_t>(columns.size())});
    return columns;
  }

  // Those that are safe and may be of any type.
  std::vector<Expr> take_found() { return std::exchange(found_, {}); }

  void combine(const Expr& a) {
    try_out(UnaryExpr{UnOp::Neg, boxed(a)});
    for (const ValueTag type : kTypes) try_out(CastExpr{boxed(a), type});
    call({a});
  }
  void combine(const Expr& a, const Expr& b) {
    for (int op = 0; op <= static_cast<int>(BinOp::VectorCosine); ++op)
      try_out(binary(a, static_cast<BinOp>(op), b));
    try_out(CoalesceExpr{{a, b}});
    try_out(guard(a, b));
    call({a, b});
  }
  void call(std::vector<Expr> arguments) {
    for (const FunctionTraits& function : all_functions())
      if (function.kind == FunctionKind::Scalar && function.arity.admits(arguments.size()))
        try_out(FunctionExpr{make_box<FunctionCall>(vorlane::Text(function.name), arguments)});
  }

 private:
  Value value_of(ValueTag type) {
    if (type != Jsonb && random_.below(2) == 0) return random_.value(type);
    while (true)
      if (const Value& edge = kEdges[random_.below(std::size(kEdges))]; edge.is_null() || edge.tag() == type)
        return edge;
  }

  void try_out(Expr expr) {
    if (!is_safe_condition(IsNullExpr{boxed(expr)}, columns_)) return;
    for (const Row& row : rows_) try {
        eval_expr(expr, {.statement = statement_, .scope = scope_, .row = row});
      } catch (const SqlError& error) {
        ADD_FAILURE() << expr_to_sql(expr) << ": " << error.what();
        return;
      }
    if (!gives_boolean(expr)) found_.push_back(std::move(expr));
  }

  const StatementContext statement_;
  const ColumnScope scope_;
  RandomValues random_{1};
  std::vector<KnownColumn> columns_;
  std::vector<Row> rows_;
  std::vector<Expr> found_;
};

TEST(SafeCondition, FailsForNoValues) {
  SafeOperands operands;
  std::vector<Expr> leaves = operands.columns(), constants;
  for (const Value& value : kConstants) constants.push_back(LiteralExpr{value});
  leaves.insert(leaves.end(), constants.begin(), constants.end());

  operands.call({});
  for (const Expr& a : leaves) {
    operands.combine(a);
    for (const Expr& b : leaves) {
      operands.combine(a, b);
      for (const Expr& c : leaves) operands.call({a, b, c});
    }
  }
  // What is wrong with the type of one shows in another around it.
  for (const Expr& found : operands.take_found()) {
    operands.combine(found);
    for (const Expr& constant : constants) {
      operands.combine(found, constant);
      operands.combine(constant, found);
    }
  }
}

}  // namespace
}  // namespace vorlane
