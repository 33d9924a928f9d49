#pragma once

#include <optional>

#include "sql/parser/keywords.h"
#include "sql/parser/lexer.h"
#include "sql/value/operators.h"

namespace vorlane {

// How strongly operators bind: an expression goes on over an operator only while that binds more strongly
// than the place where it stands, so equal strengths associate to the left.
namespace strength {
inline constexpr int kOr = 10;
inline constexpr int kAnd = 20;
inline constexpr int kNot = 30;
inline constexpr int kIs = 40;
inline constexpr int kComparison = 50;
inline constexpr int kMembership = 60;  // IN, BETWEEN, LIKE
inline constexpr int kOther = 70;
inline constexpr int kXor = 75;
inline constexpr int kAdditive = 80;
inline constexpr int kMultiplicative = 90;
inline constexpr int kPower = 100;
inline constexpr int kAtTimeZone = 110;
inline constexpr int kCollate = 120;
inline constexpr int kSubscript = 130;
inline constexpr int kCast = 140;
inline constexpr int kMember = 200;
}  // namespace strength

// What a symbol means behind an operand.
struct InfixSymbol {
  SymbolCode symbol;
  int strength;             // 0 when it ends the expression
  std::optional<BinOp> op;  // none for the many operators that the engine lacks
};
const InfixSymbol& infix_symbol(SymbolCode symbol) noexcept;

// Words that are never the name of a column in an expression, so that a mistake is reported where it is.
bool begins_no_expression(Keyword keyword) noexcept;

// Words that do not name a table, and words that are no alias unless AS stands before them.
bool is_no_table_name(Keyword keyword) noexcept;
bool is_no_column_alias(Keyword keyword) noexcept;
bool is_no_table_alias(Keyword keyword) noexcept;

}  // namespace vorlane
