#pragma once

#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "base/box.h"
#include "base/text.h"
#include "sql/value/collation.h"
#include "sql/value/compare.h"
#include "sql/value/operators.h"
#include "sql/value/value.h"

namespace vorlane {

struct Expr;
struct CaseBranch;
struct FunctionCall;
struct WindowCall;
struct SelectStmt;
class ValueSet;

extern template struct BoxOperations<Expr>;
extern template struct BoxOperations<FunctionCall>;
extern template struct BoxOperations<WindowCall>;
extern template struct BoxOperations<SelectStmt>;

// The nodes of an expression. A box that may be empty says so; every other one is full.

struct LiteralExpr {
  Value value;
  bool operator==(const LiteralExpr& other) const noexcept { return values_identical(value, other.value); }
};

// What a subquery has given, where a literal would mean something else. It compares as its column would.
struct BoundColumnExpr {
  Value value;
  Collation collation = Collation::Binary;
  bool operator==(const BoundColumnExpr& other) const noexcept {
    return values_identical(value, other.value) && collation == other.collation;
  }
};

// A slot that the evaluator's caller may fill; else the value at this position of the row.
struct InputRefExpr {
  uint32_t index = 0;
  std::optional<Collation> collation;
  bool operator==(const InputRefExpr&) const = default;
};

struct ColumnExpr {
  Text name;
  bool operator==(const ColumnExpr&) const = default;
};

struct QualifiedColumnExpr {
  Text table;
  Text column;
  bool operator==(const QualifiedColumnExpr&) const = default;
};

// How the texts of two operands compare: nothing until the names of a statement become positions, and then it
// is worked out anew at each evaluation.
using ResolvedCollation = std::optional<Collation>;

struct BinaryExpr {
  Box<Expr> left;
  BinOp op;
  Box<Expr> right;
  ResolvedCollation collation = {};
  bool operator==(const BinaryExpr&) const = default;
};

struct UnaryExpr {
  UnOp op;
  Box<Expr> operand;
  bool operator==(const UnaryExpr&) const = default;
};

struct IsNullExpr {
  Box<Expr> operand;
  bool operator==(const IsNullExpr&) const = default;
};

struct IsNotNullExpr {
  Box<Expr> operand;
  bool operator==(const IsNotNullExpr&) const = default;
};

struct FunctionExpr {
  Box<FunctionCall> call;
  bool operator==(const FunctionExpr&) const = default;
};

struct CountStarExpr {
  bool operator==(const CountStarExpr&) const = default;
};

struct InSubqueryExpr {
  Box<Expr> operand;
  Box<SelectStmt> subquery;
  bool negated = false;
  bool operator==(const InSubqueryExpr&) const = default;
};

struct InListExpr {
  Box<Expr> operand;
  std::vector<Expr> list;
  bool negated = false;
  bool operator==(const InListExpr&) const = default;
};

struct ExistsExpr {
  Box<SelectStmt> subquery;
  bool negated = false;
  bool operator==(const ExistsExpr&) const = default;
};

struct ScalarSubqueryExpr {
  Box<SelectStmt> subquery;
  bool operator==(const ScalarSubqueryExpr&) const = default;
};

// Which kinds of values a set holds, so that its reader knows which conversions of an operand can match.
enum ConversionFamilies : uint8_t {
  kDateFamily = 1,
  kTimeFamily = 2,
  kTimestampFamily = 4,
  kIntervalFamily = 8,
  kTextFamily = 16,
  kIntegerFamily = 32,
  kRealFamily = 64,
  kBooleanFamily = 128,
};

// Membership among values that are known: a list of constants, or the rows of a subquery that has run.
struct InSetExpr {
  Box<Expr> operand;
  std::shared_ptr<const ValueSet> values;  // copies share it
  uint8_t families = 0;                    // of ConversionFamilies
  bool has_null = false;
  bool negated = false;
  Collation collation = Collation::Binary;
  bool operator==(const InSetExpr& other) const;
};

struct BetweenExpr {
  Box<Expr> operand;
  Box<Expr> low;
  Box<Expr> high;
  bool negated = false;
  ResolvedCollation low_collation = {};
  ResolvedCollation high_collation = {};
  bool operator==(const BetweenExpr&) const = default;
};

struct IsDistinctFromExpr {
  Box<Expr> left;
  Box<Expr> right;
  bool negated = false;
  bool operator==(const IsDistinctFromExpr&) const = default;
};

struct LikeExpr {
  Box<Expr> operand;
  Box<Expr> pattern;
  Box<Expr> escape;  // may be empty
  bool negated = false;
  bool operator==(const LikeExpr&) const = default;
};

struct CaseExpr {
  Box<Expr> operand;  // empty when the conditions stand for themselves
  std::vector<CaseBranch> branches;
  Box<Expr> else_result;  // may be empty
  bool operator==(const CaseExpr&) const = default;
};

struct CoalesceExpr {
  std::vector<Expr> operands;
  bool operator==(const CoalesceExpr&) const = default;
};

struct CastExpr {
  Box<Expr> operand;
  DataType data_type;
  bool operator==(const CastExpr&) const = default;
};

// A value that each run supplies. Behind those of the statement, a subquery has one for each column that it
// reads of a row around it.
struct ParameterExpr {
  uint32_t number = 1;                      // $1 is 1
  std::optional<Collation> collation = {};  // of such a column: it compares as that would
  bool operator==(const ParameterExpr&) const = default;
};

struct WindowFunctionExpr {
  Box<WindowCall> call;
  bool operator==(const WindowFunctionExpr&) const = default;
};

struct CollateExpr {
  Box<Expr> operand;
  Collation collation = Collation::Binary;
  bool operator==(const CollateExpr&) const = default;
};

// A NULL of a type that is none of ours, such as the name of a table: it tells a record function its columns.
struct TypedNullRecordExpr {
  Text type_name;
  bool operator==(const TypedNullRecordExpr&) const = default;
};

struct ArrayLiteralExpr {
  std::vector<Expr> elements;
  bool operator==(const ArrayLiteralExpr&) const = default;
};

// A comparison with every row of a subquery, or with every element of an array.
struct QuantifiedExpr {
  Box<Expr> left;
  BinOp op;
  Quantifier quantifier;
  std::variant<Box<SelectStmt>, Box<Expr>> right;
  bool operator==(const QuantifiedExpr&) const = default;
};

// What a WHERE or ON joins by AND. Where one of these conditions is not true, nobody hears that another one
// fails. An attempt is TRUE for a row that fails: it leaves out others early, and somebody tests the same
// conditions later.
struct AllOfExpr {
  std::vector<Expr> conditions;
  bool is_attempt = false;
  bool may_give_up = false;  // when it mostly fails: nothing that may fail comes before the later test
  bool was_tried = false;    // by an attempt, so it is TRUE as long as none of the statement has failed
  bool operator==(const AllOfExpr&) const = default;
};

// The kinds of nodes, in the order of Expr::Node.
enum class ExprKind : uint8_t {
  Literal,
  BoundColumn,
  InputRef,
  Column,
  QualifiedColumn,
  Binary,
  Unary,
  IsNull,
  IsNotNull,
  Function,
  CountStar,
  InSubquery,
  InList,
  Exists,
  ScalarSubquery,
  InSet,
  Between,
  IsDistinctFrom,
  Like,
  Case,
  Coalesce,
  Cast,
  Parameter,
  WindowFunction,
  Collate,
  TypedNullRecord,
  ArrayLiteral,
  Quantified,
  AllOf,
};

// One expression of SQL. It owns everything below it; copying it copies the tree.
struct Expr {
  using Node =
      std::variant<LiteralExpr, BoundColumnExpr, InputRefExpr, ColumnExpr, QualifiedColumnExpr, BinaryExpr,
                   UnaryExpr, IsNullExpr, IsNotNullExpr, FunctionExpr, CountStarExpr, InSubqueryExpr,
                   InListExpr, ExistsExpr, ScalarSubqueryExpr, InSetExpr, BetweenExpr, IsDistinctFromExpr,
                   LikeExpr, CaseExpr, CoalesceExpr, CastExpr, ParameterExpr, WindowFunctionExpr, CollateExpr,
                   TypedNullRecordExpr, ArrayLiteralExpr, QuantifiedExpr, AllOfExpr>;

  Expr() noexcept;  // the literal NULL
  template <class T>
    requires std::is_constructible_v<Node, T&&>
  Expr(T&& node) : node(std::forward<T>(node)) {}  // NOLINT: a node is an expression

  // Not inline: a source file that only hands trees on need not compile what 28 kinds of nodes do.
  Expr(const Expr& other);
  Expr(Expr&& other) noexcept;
  Expr& operator=(const Expr& other);
  Expr& operator=(Expr&& other) noexcept;
  ~Expr();

  ExprKind kind() const noexcept { return static_cast<ExprKind>(node.index()); }

  // The node as one of its types, or null.
  template <class T>
  const T* as() const noexcept {
    return std::get_if<T>(&node);
  }
  template <class T>
  T* as() noexcept {
    return std::get_if<T>(&node);
  }

  bool operator==(const Expr& other) const;

  Node node;
};

static_assert(sizeof(Expr) <= 64);

struct CaseBranch {
  Expr condition;  // or the value that the operand is compared with
  Expr result;
  bool operator==(const CaseBranch&) const = default;
};

struct ScalarFunction;  // sql/eval/functions.h

struct FunctionCall {
  Text name;  // in upper case
  std::vector<Expr> args;
  bool distinct = false;
  Box<Expr> filter;                          // of FILTER (WHERE ...); may be empty
  const ScalarFunction* function = nullptr;  // found when the names of a statement become positions
  bool operator==(const FunctionCall&) const = default;
};

struct OrderByItem {
  Expr expr;
  std::optional<std::string> output_name;  // the alias of the select list that the item names
  std::optional<uint32_t> output_ordinal;  // its position in the select list, from 0
  bool descending = false;
  std::optional<bool> nulls_first;
  bool operator==(const OrderByItem&) const = default;
};

enum class FrameUnits : uint8_t { Rows, Range, Groups };

struct FrameBound {
  enum Kind : uint8_t { UnboundedPreceding, Preceding, CurrentRow, Following, UnboundedFollowing };

  Kind kind = CurrentRow;
  Box<Expr> offset;  // of Preceding and Following
  bool operator==(const FrameBound&) const = default;
};

struct WindowFrame {
  FrameUnits units = FrameUnits::Range;
  FrameBound start;
  FrameBound end;
  bool operator==(const WindowFrame&) const = default;
};

struct WindowSpec {
  std::vector<Expr> partition_by;
  std::vector<OrderByItem> order_by;
  std::optional<WindowFrame> frame;
  bool operator==(const WindowSpec&) const = default;
};

struct WindowCall {
  Text name;
  std::vector<Expr> args;
  WindowSpec spec;
  bool operator==(const WindowCall&) const = default;
};

// Shorthands for code that makes trees.
Box<Expr> boxed(Expr expr);
Expr binary(Expr left, BinOp op, Expr right);
Expr function(Text name, std::vector<Expr> args);

template <std::convertible_to<Expr>... Exprs>
std::vector<Expr> expr_list(Exprs... exprs) {
  std::vector<Expr> list;
  list.reserve(sizeof...(exprs));
  (list.emplace_back(std::move(exprs)), ...);
  return list;
}

}  // namespace vorlane
