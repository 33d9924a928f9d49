#include "sql/parser/parse_expr.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <charconv>

#include "base/ascii.h"
#include "base/parse_float.h"
#include "sql/parser/dialect.h"
#include "sql/parser/parse_call.h"
#include "sql/parser/parse_condition.h"
#include "sql/parser/parse_query.h"
#include "sql/parser/parse_special.h"
#include "sql/parser/parse_type.h"
#include "sql/tree/expr_traits.h"

namespace vorlane {
namespace {

using K = Keyword;

Text folded(std::string_view name) {
  std::array<char, 64> buffer;
  if (name.size() > buffer.size()) return Text(ascii_lower(name));
  std::transform(name.begin(), name.end(), buffer.begin(), to_ascii_lower);
  return Text(std::string_view(buffer.data(), name.size()));
}

// The bytes of X'00FF'. Nothing for another kind of literal, or unless it holds pairs of hexadecimal digits.
std::optional<std::string> read_blob_literal(std::string_view literal) {
  if (!starts_with_ignore_case(literal, "x'")) return std::nullopt;
  const std::string_view digits = literal.substr(2, literal.size() - 3);
  if (digits.size() % 2 != 0) return std::nullopt;
  std::string bytes;
  for (const char* pair = digits.data(); pair != digits.data() + digits.size(); pair += 2) {
    uint8_t byte = 0;
    if (std::from_chars(pair, pair + 2, byte, 16).ptr != pair + 2) return std::nullopt;
    bytes += static_cast<char>(byte);
  }
  return bytes;
}

// Reads one expression by the strengths of its operators.
class ExprParser {
 public:
  enum Place : uint8_t { Anywhere, ColumnDefinition };

  ExprParser(Parser& parser, Place place) noexcept : parser_(parser), place_(place) {}

  // The longest expression whose operators bind more strongly than `strength`.
  Expr parse_nested(int strength) {
    const Parser::Level level(parser_);
    return parse_operations(strength);
  }

 private:
  // The same as the operand of an operator, which is no level of nesting.
  Expr parse(int strength) {
    const Parser::Subtree subtree(parser_);
    return parse_operations(strength);
  }

  Expr parse_operations(int strength) {
    const size_t begin = parser_.position();
    Expr expr = parse_operand();
    for (int next = next_strength(); next > strength; next = next_strength()) {
      expr = parse_operation(std::move(expr), begin, next);
      parser_.grow();
    }
    return expr;
  }

  Expr parse_operand();
  Expr parse_word();
  Expr parse_name();
  Expr parse_number();
  Expr parse_parameter();
  Expr parse_prefix_symbol();
  Expr parse_negation();
  Expr parse_group();
  Expr parse_array();
  Expr parse_case();

  int next_strength() const noexcept;
  int word_strength() const noexcept;

  // An operator behind its left operand, which begins at `begin`.
  Expr parse_operation(Expr left, size_t begin, int strength);
  Expr parse_symbol_operation(Expr left, size_t begin, int strength);
  Expr parse_binary(Expr left, BinOp op, int strength);
  Expr parse_quantified(Expr left, BinOp op);
  Expr parse_is(Expr left, size_t begin);
  Expr parse_membership(Expr left, size_t begin);
  Expr parse_in(Expr left, size_t begin, bool negated);
  Expr parse_like(Expr left, size_t begin, bool negated);

  Expr refuse_expression(size_t begin) {
    parser_.refuse("expression: ", begin);
    return Expr();
  }

  Parser& parser_;
  Place place_;
};

// --- Operands.

Expr ExprParser::parse_operand() {
  const Token& token = parser_.next();
  switch (token.kind) {
    case Token::Word:
      return parse_word();
    case Token::QuotedName:
      return parse_name();
    case Token::Number:
      return parse_number();
    case Token::Text:
      return LiteralExpr{Value::text(parser_.take_text())};
    case Token::Placeholder:
      return parse_parameter();
    case Token::Symbol:
      return parse_prefix_symbol();
    case Token::OtherLiteral:
      if (const auto bytes = read_blob_literal(parser_.next_text())) {
        parser_.take();
        return LiteralExpr{Value::blob(*bytes)};
      }
      [[fallthrough]];
    case Token::DollarText:
      parser_.refuse(fmt::format("value type: {}", parser_.text_of(parser_.take())));
      return Expr();
    default:
      parser_.fail("an expression");
  }
}

Expr ExprParser::parse_word() {
  const Keyword word = parser_.next().keyword();
  if (word == K::Interval) return LiteralExpr{parse_interval(parser_)};
  if (at_typed_text(parser_)) return parse_typed_text(parser_);
  switch (word) {
    case K::Null:
      parser_.accept(word);
      return Expr();
    case K::True:
    case K::False:
      parser_.accept(word);
      return LiteralExpr{Value::boolean(word == K::True)};
    case K::Not:
      parser_.accept(word);
      if (parser_.accept(K::Exists, '(')) return ExistsExpr{parse_subquery(parser_), true};
      return UnaryExpr{UnOp::Not, boxed(parse(strength::kNot))};
    case K::Exists:
      parser_.expect(K::Exists, '(');
      return ExistsExpr{parse_subquery(parser_), false};
    case K::Case:
      return parse_case();
    case K::Array:
      return parser_.accept(K::Array, '[') ? parse_array() : parse_name();
    default:
      return at_special_call(parser_) ? parse_special_call(parser_) : parse_name();
  }
}

Expr ExprParser::parse_name() {
  const size_t begin = parser_.position();
  const auto take_part = [&] {
    if (!parser_.at_name()) parser_.fail("a name");
    const Token& token = parser_.take();
    const std::string_view text = parser_.text_of(token);
    return token.kind == Token::Word ? folded(text) : folded(unquote(text));
  };
  if (begins_no_expression(parser_.next().keyword())) parser_.fail_reserved("an expression");
  Text name = take_part();
  std::string qualifier;
  while (parser_.accept('.')) {
    if (parser_.accept('*')) return refuse_expression(begin);
    if (!qualifier.empty()) qualifier += '.';
    qualifier += name.view();
    name = take_part();
  }
  if (parser_.at('(')) {
    if (!parser_.accept('(', '+', ')')) {
      if (!qualifier.empty()) name = Text(qualifier + '.' + name.str());
      return parse_function_call(parser_, ascii_upper(name));
    }
    return refuse_expression(begin);  // the mark of an outer join
  }
  parser_.mark_column();
  if (qualifier.empty()) return ColumnExpr{std::move(name)};
  return QualifiedColumnExpr{Text(qualifier), std::move(name)};
}

Expr ExprParser::parse_number() {
  const std::string_view text = parser_.text_of(parser_.take());
  int64_t integer = 0;
  const auto [stop, error] = std::from_chars(text.data(), text.data() + text.size(), integer);
  if (error == std::errc() && stop == text.data() + text.size()) return LiteralExpr{Value::integer(integer)};
  if (const auto real = parse_decimal_float(text)) return LiteralExpr{Value::real(*real)};
  parser_.refuse(SqlError(SqlError::InvalidValue, fmt::format("cannot parse number: {}", text)));
  return Expr();
}

Expr ExprParser::parse_parameter() {
  const std::string_view text = parser_.text_of(parser_.take());
  ParameterExpr parameter;
  const auto [stop, error] = std::from_chars(text.data() + 1, text.data() + text.size(), parameter.number);
  if (error != std::errc() || stop != text.data() + text.size())
    parser_.refuse(SqlError(SqlError::Parse, fmt::format("invalid placeholder index: {}", text)));
  else if (parameter.number == 0)
    parser_.refuse(SqlError(SqlError::Parse, "placeholder index must be >= 1"));
  return parameter;
}

Expr ExprParser::parse_prefix_symbol() {
  const size_t begin = parser_.position();
  switch (parser_.next().symbol()) {
    case '(':
      return parse_group();
    case '-':
      return parse_negation();
    case '[':  // inside another array
      parser_.expect('[');
      return parse_array();
    case '{':
      parser_.skip_group();
      return refuse_expression(begin);
    case '*':
      parser_.expect('*');
      return refuse_expression(begin);
    case ':':
      if (!parser_.at_name(1)) parser_.fail("an expression");
      parser_.take();
      parser_.attach_next();
      [[fallthrough]];
    case '?':
      parser_.take();
      parser_.refuse(SqlError(SqlError::Parse, "invalid placeholder: " + parser_.rendering(begin)));
      return Expr();
    case '+':
    case '~':
    case '@':
    case '!':
    case '#':
    case "!!"_symbol:
    case "@@"_symbol:
    case "|/"_symbol:
    case "||/"_symbol:
    case "@-@"_symbol:
    case "?-"_symbol:
    case "?|"_symbol:
      parser_.refuse(fmt::format("unary op: {}", parser_.text_of(parser_.take())));
      return parse(strength::kMultiplicative);
    default:
      parser_.fail("an expression");
  }
}

// The smallest integer has no positive counterpart, so it is read together with its sign.
Expr ExprParser::parse_negation() {
  constexpr uint64_t kSmallest = uint64_t{1} << 63;
  parser_.expect('-');
  if (parser_.next().kind != Token::Symbol || parser_.at('(')) parser_.attach_next();
  const Token first = parser_.next();
  const size_t begin = parser_.position();
  Expr operand = parse(strength::kMultiplicative);
  if (first.kind == Token::Number && parser_.position() == begin + 1) {
    const std::string_view text = parser_.text_of(first);
    uint64_t magnitude = 0;
    const auto [stop, error] = std::from_chars(text.data(), text.data() + text.size(), magnitude);
    if (magnitude == kSmallest && stop == text.data() + text.size())
      return LiteralExpr{Value::integer(std::numeric_limits<int64_t>::min())};
  }
  return UnaryExpr{UnOp::Neg, boxed(std::move(operand))};
}

Expr ExprParser::parse_group() {
  const size_t begin = parser_.position();
  parser_.expect('(');
  if (at_query(parser_)) return ScalarSubqueryExpr{parse_subquery(parser_)};
  std::vector<Expr> items = parse_expr_list(parser_);
  parser_.expect(')');
  return items.size() == 1 ? std::move(items.front()) : refuse_expression(begin);
}

Expr ExprParser::parse_array() {
  ArrayLiteralExpr array;
  if (!parser_.at(']')) array.elements = parse_expr_list(parser_);
  parser_.expect(']');
  return array;
}

Expr ExprParser::parse_case() {
  CaseExpr result;
  parser_.expect(K::Case);
  if (!parser_.at(K::When)) result.operand = boxed(parse_expr(parser_));
  do {
    parser_.expect(K::When);
    Expr condition = result.operand ? parse_expr(parser_) : parse_condition(parser_);
    parser_.expect(K::Then);
    result.branches.push_back({std::move(condition), parse_expr(parser_)});
  } while (parser_.at(K::When));
  if (parser_.accept(K::Else)) result.else_result = boxed(parse_expr(parser_));
  parser_.expect(K::End);
  return result;
}

// --- Operators.

int ExprParser::next_strength() const noexcept {
  const Token& token = parser_.next();
  if (token.kind == Token::Symbol) return infix_symbol(token.symbol()).strength;
  return token.keyword() == K::None ? 0 : word_strength();
}

int ExprParser::word_strength() const noexcept {
  const bool in_column_definition = place_ == ColumnDefinition;
  switch (parser_.next().keyword()) {
    case K::Or:
      return strength::kOr;
    case K::And:
      return strength::kAnd;
    case K::Is:
    case K::Isnull:
    case K::Notnull:
      return strength::kIs;
    case K::Between:
    case K::In:
    case K::Like:
    case K::Ilike:
    case K::Regexp:
    case K::Rlike:
    case K::Overlaps:
      return strength::kMembership;
    case K::Similar:
      return parser_.at(K::Similar, K::To) ? strength::kMembership : 0;
    case K::Member:
      return parser_.at(K::Member, K::Of) ? strength::kMembership : 0;
    case K::Operator:
      return parser_.at(K::Operator, '(') ? strength::kMembership : 0;
    case K::Not:
      switch (parser_.next(1).keyword()) {
        case K::Between:
        case K::In:
        case K::Like:
        case K::Ilike:
        case K::Regexp:
        case K::Rlike:
        case K::Similar:
        case K::Member:
          return strength::kMembership;
        case K::Null:
          return in_column_definition ? 0 : strength::kIs;
        default:
          return 0;
      }
    case K::Xor:
      return strength::kXor;
    case K::Div:
      return strength::kMultiplicative;
    case K::At:
      return parser_.at(K::At, K::Time, K::Zone) ? strength::kAtTimeZone : 0;
    case K::Collate:
      return in_column_definition ? 0 : strength::kCollate;
    default:
      return 0;
  }
}

Expr ExprParser::parse_operation(Expr left, size_t begin, int strength) {
  if (parser_.next().kind == Token::Symbol) return parse_symbol_operation(std::move(left), begin, strength);
  const size_t operator_begin = parser_.position();
  const Keyword word = parser_.next().keyword();
  switch (word) {
    case K::And:
      parser_.accept(word);
      return parse_binary(std::move(left), BinOp::And, strength);
    case K::Or:
      parser_.accept(word);
      return parse_binary(std::move(left), BinOp::Or, strength);
    case K::Is:
      return parse_is(std::move(left), begin);
    case K::Isnull:
      parser_.accept(word);
      return IsNullExpr{boxed(std::move(left))};
    case K::Notnull:
      parser_.accept(word);
      return IsNotNullExpr{boxed(std::move(left))};
    case K::Collate:
      parser_.accept(word);
      return CollateExpr{boxed(std::move(left)), parse_collation(parser_)};
    case K::At:
      parser_.expect(K::At, K::Time, K::Zone);
      return function("AT_TIMEZONE", expr_list(std::move(left), parse(strength)));
    case K::Xor:
    case K::Div:
    case K::Overlaps:
    case K::Operator:
      parser_.accept(word);
      if (word == K::Operator) {
        parser_.attach_next();
        parser_.skip_group();
      }
      parser_.refuse("binary op: ", operator_begin);
      return parse(strength);
    default:
      return parse_membership(std::move(left), begin);
  }
}

Expr ExprParser::parse_symbol_operation(Expr left, size_t begin, int strength) {
  const SymbolCode symbol = parser_.next().symbol();
  if (symbol == '[') {
    parser_.skip_group();
    return refuse_expression(begin);
  }
  const std::string_view text = parser_.text_of(parser_.take());
  if (symbol == "::"_symbol) return parse_cast_target(parser_, std::move(left));
  if (symbol == '.') {
    if (!parser_.accept('*')) parser_.take_name();
    return refuse_expression(begin);
  }

  std::optional<BinOp> op = infix_symbol(symbol).op;
  if (op == BinOp::Lt && parser_.accept("#>"_symbol)) op = BinOp::VectorInner;
  if ((op == BinOp::JsonPathExists || op == BinOp::JsonPathMatch) &&
      equals_ignore_case(parser_.next_text(), "_tz")) {
    parser_.attach_next();
    parser_.take();
    op = op == BinOp::JsonPathExists ? BinOp::JsonPathExistsTz : BinOp::JsonPathMatchTz;
  }
  if (op) return parse_binary(std::move(left), *op, strength);
  parser_.refuse(fmt::format("binary op: {}", text));
  return parse(strength);
}

Expr ExprParser::parse_binary(Expr left, BinOp op, int strength) {
  if (parser_.at(K::Any, '(') || parser_.at(K::Some, '(') || parser_.at(K::All, '('))
    return parse_quantified(std::move(left), op);
  return binary(std::move(left), op, parse(strength));
}

Expr ExprParser::parse_quantified(Expr left, BinOp op) {
  if (!is_comparison(op))
    parser_.refuse(
        fmt::format("ANY/ALL only supports comparison operators, got {}", operator_debug_name(op)));
  const Quantifier quantifier = parser_.at(K::All) ? Quantifier::All : Quantifier::Any;
  parser_.accept(parser_.next().keyword());
  parser_.expect('(');
  QuantifiedExpr result = {boxed(std::move(left)), op, quantifier, {}};
  if (at_query(parser_)) {
    result.right = parse_subquery(parser_);
  } else {
    result.right = boxed(parse_expr(parser_));
    parser_.expect(')');
  }
  return result;
}

Expr ExprParser::parse_is(Expr left, size_t begin) {
  parser_.expect(K::Is);
  const bool negated = parser_.accept(K::Not);
  if (parser_.accept(K::Null)) {
    if (negated) return IsNotNullExpr{boxed(std::move(left))};
    return IsNullExpr{boxed(std::move(left))};
  }
  if (parser_.accept(K::Distinct, K::From))
    return IsDistinctFromExpr{boxed(std::move(left)), boxed(parse(strength::kIs)), negated};
  if (!parser_.at_name()) parser_.fail("NULL or DISTINCT FROM");
  if (parser_.take().keyword() != K::None) parser_.mark_keyword();  // TRUE, UNKNOWN, JSON and more
  return refuse_expression(begin);
}

Expr ExprParser::parse_membership(Expr left, size_t begin) {
  const bool negated = parser_.accept(K::Not);
  if (negated && parser_.accept(K::Null)) return IsNotNullExpr{boxed(std::move(left))};
  if (parser_.accept(K::In)) return parse_in(std::move(left), begin, negated);
  if (parser_.accept(K::Like) || parser_.accept(K::Ilike)) return parse_like(std::move(left), begin, negated);
  if (parser_.accept(K::Between)) {
    Expr low = parse(strength::kMembership);
    parser_.expect(K::And);
    Expr high = parse(strength::kMembership);
    return BetweenExpr{boxed(std::move(left)), boxed(std::move(low)), boxed(std::move(high)), negated};
  }
  if (!parser_.accept(K::Similar, K::To) && !parser_.accept(K::Member, K::Of))
    parser_.accept(parser_.next().keyword());  // REGEXP and RLIKE
  parse(strength::kMembership);
  return refuse_expression(begin);
}

Expr ExprParser::parse_in(Expr left, size_t begin, bool negated) {
  if (parser_.accept(K::Unnest)) {
    parser_.attach_next();
    parser_.skip_group();
    return refuse_expression(begin);
  }
  parser_.expect('(');
  if (at_query(parser_)) return InSubqueryExpr{boxed(std::move(left)), parse_subquery(parser_), negated};
  InListExpr result = {boxed(std::move(left)), {}, negated};
  if (parser_.accept(')')) return result;
  result.list = parse_expr_list(parser_);
  parser_.expect(')');
  return result;
}

Expr ExprParser::parse_like(Expr left, size_t begin, bool negated) {
  if (parser_.accept(K::Any) || parser_.accept(K::All)) {
    parser_.skip_group();
    return refuse_expression(begin);
  }
  LikeExpr result = {boxed(std::move(left)), boxed(parse(strength::kMembership)), {}, negated};
  if (parser_.accept(K::Escape)) {
    const Token& token = parser_.next();
    if (token.kind == Token::Text)
      result.escape = boxed(LiteralExpr{Value::text(parser_.take_text())});
    else if (token.kind == Token::DollarText || token.kind == Token::OtherLiteral ||
             token.kind == Token::Number)
      parser_.refuse(fmt::format("ESCAPE value: {}", parser_.text_of(parser_.take())));
    else
      parser_.fail("a string");
  }
  return result;
}

StoredExpr parse_stored(Parser& parser, ExprParser::Place place) {
  const size_t begin = parser.position();
  Expr expr = ExprParser(parser, place).parse_nested(0);
  if (expr_has_parameter(expr)) parser.refuse("bound parameters");
  return {std::move(expr), parser.rendering(begin)};
}

}  // namespace

Expr parse_expr(Parser& parser, int strength) {
  return ExprParser(parser, ExprParser::Anywhere).parse_nested(strength);
}

std::vector<Expr> parse_expr_list(Parser& parser) {
  std::vector<Expr> list;
  do list.push_back(parse_expr(parser));
  while (parser.accept(','));
  return list;
}

StoredExpr parse_stored_expr(Parser& parser) { return parse_stored(parser, ExprParser::Anywhere); }
StoredExpr parse_stored_default(Parser& parser) { return parse_stored(parser, ExprParser::ColumnDefinition); }

std::optional<std::string> accept_qualified_wildcard(Parser& parser) {
  size_t ahead = 0;
  while (parser.at_name(ahead) && parser.next(ahead + 1).symbol() == '.') ahead += 2;
  if (ahead == 0 || parser.next(ahead).symbol() != '*') return std::nullopt;
  std::string name = parser.take_name();
  while (parser.accept('.') && !parser.at('*')) name += '.' + parser.take_name();
  parser.expect('*');
  return name;
}

}  // namespace vorlane
