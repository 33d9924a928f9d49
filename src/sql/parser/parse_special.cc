#include "sql/parser/parse_special.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "json/read.h"
#include "sql/datetime/interval_literal.h"
#include "sql/datetime/literals.h"
#include "sql/json/jsonb.h"
#include "sql/parser/dialect.h"
#include "sql/parser/parse_expr.h"
#include "sql/parser/parse_type.h"

namespace vorlane {
namespace {

using K = Keyword;

// The fields of dates and times, as EXTRACT and INTERVAL name them. Where a text is empty, the engine lacks
// the field there.
struct DateTimeField {
  std::string_view name;
  std::string_view extract;        // the argument of the function EXTRACT
  std::string_view interval_unit;  // the unit in an interval's text
};

constexpr DateTimeField kFields[] = {
    {"YEAR", "year", "years"},
    {"MONTH", "month", "months"},
    {"WEEK", "week", "weeks"},
    {"DAY", "day", "days"},
    {"HOUR", "hour", "hours"},
    {"MINUTE", "minute", "minutes"},
    {"SECOND", "second", "seconds"},
    {"DATE", "day", ""},
    {"CENTURY", "century", ""},
    {"DECADE", "decade", ""},
    {"MILLENNIUM", "millennium", ""},
    {"QUARTER", "quarter", ""},
    {"EPOCH", "epoch", ""},
    {"JULIAN", "julian", ""},
    {"DOW", "dow", ""},
    {"DOY", "doy", ""},
    {"ISODOW", "isodow", ""},
    {"ISOYEAR", "isoyear", ""},
    {"MICROSECOND", "microseconds", ""},
    {"MICROSECONDS", "microseconds", ""},
    {"MILLISECOND", "milliseconds", ""},
    {"MILLISECONDS", "milliseconds", ""},
    {"YEARS", "", ""},
    {"MONTHS", "", ""},
    {"WEEKS", "", ""},
    {"DAYS", "", ""},
    {"HOURS", "", ""},
    {"MINUTES", "", ""},
    {"SECONDS", "", ""},
};

const DateTimeField* find_field(std::string_view name) noexcept {
  const auto found = std::ranges::find_if(
      kFields, [&](const DateTimeField& field) { return equals_ignore_case(field.name, name); });
  return found != std::end(kFields) ? found : nullptr;
}

// The form in which messages name a field: "Years".
std::string field_label(std::string_view name) {
  std::string label = ascii_lower(name);
  if (!label.empty()) label.front() = to_ascii_upper(label.front());
  return label;
}

// The field behind an interval's value, if there is one. What may follow, as in DAY(2) TO SECOND(3), does not
// count.
const DateTimeField* parse_interval_field(Parser& parser) {
  const auto take_field = [&]() -> const DateTimeField* {
    const DateTimeField* field = parser.at_name() ? find_field(parser.next_text()) : nullptr;
    if (field == nullptr) return nullptr;
    parser.take();
    parser.mark_keyword();
    if (parser.at('(')) {
      parser.attach_next();
      parser.skip_group();
    }
    return field;
  };
  const DateTimeField* leading = take_field();
  if (leading != nullptr && parser.accept(K::To) && take_field() == nullptr) parser.fail("a field");
  return leading;
}

Expr parse_cast(Parser& parser) {
  Expr operand = parse_expr(parser);
  parser.expect(K::As);
  Expr cast = parse_cast_target(parser, std::move(operand));
  if (parser.accept(K::Format)) parse_expr(parser);
  return cast;
}

Expr parse_extract(Parser& parser) {
  if (!parser.at_name() && parser.next().kind != Token::Text) parser.fail("a field of a date or time");
  const std::string name = parser.next().kind == Token::Text ? parser.take_text().str() : parser.take_name();
  const DateTimeField* field = find_field(name);
  if (field != nullptr) parser.mark_keyword();
  if (field == nullptr || field->extract.empty())
    parser.refuse(SqlError(SqlError::InvalidExtractField, field_label(name)));
  parser.expect(K::From);
  Expr operand = parse_expr(parser);
  const std::string_view argument = field != nullptr ? field->extract : "";
  return function("EXTRACT", expr_list(LiteralExpr{Value::text(argument)}, std::move(operand)));
}

// What CEIL(x TO DAY) and CEIL(x, 2) ask for beyond the operand does not count.
Expr parse_rounding(Parser& parser, const char* name) {
  Expr operand = parse_expr(parser);
  if (parser.accept(K::To))
    parser.take_name();
  else if (parser.accept(','))
    parse_expr(parser);
  return function(name, expr_list(std::move(operand)));
}

Expr parse_position(Parser& parser) {
  Expr part = parse_expr(parser, strength::kMembership);
  parser.expect(K::In);
  Expr whole = parse_expr(parser);
  return function("INSTR", expr_list(std::move(whole), std::move(part)));
}

Expr parse_substring(Parser& parser) {
  std::vector<Expr> args = expr_list(parse_expr(parser));
  if (parser.accept(K::From) || parser.accept(',')) args.push_back(parse_expr(parser));
  if (parser.accept(K::For) || (args.size() == 2 && parser.accept(','))) {
    if (args.size() == 1) args.push_back(LiteralExpr{Value::integer(1)});
    args.push_back(parse_expr(parser));
  }
  return function("SUBSTR", std::move(args));
}

Expr parse_trim(Parser& parser) {
  const char* name = "TRIM";
  if (parser.accept(K::Leading))
    name = "LTRIM";
  else if (parser.accept(K::Trailing))
    name = "RTRIM";
  else
    parser.accept(K::Both);

  if (parser.accept(K::From)) return function(name, expr_list(parse_expr(parser)));
  std::vector<Expr> args = expr_list(parse_expr(parser));
  if (parser.accept(K::From)) {
    args.insert(args.begin(), parse_expr(parser));
  } else if (parser.accept(',')) {
    std::vector<Expr> characters = parse_expr_list(parser);
    args.push_back(std::move(characters.front()));
  }
  return function(name, std::move(args));
}

// Whether one plain name follows that is no type: that of a table, for instance.
bool at_record_name(const Parser& parser) noexcept {
  const SymbolCode behind = parser.next(1).symbol();
  return parser.at_name() && !is_type_name(parser.next_text()) && behind != '(' && behind != '.' &&
         behind != '[';
}

// What the cast of a text to JSON or JSONB would give for each row.
Value json_constant(Parser& parser, const Text& text, ValueTag tag) {
  std::string why;
  if (tag == ValueTag::Jsonb) {
    if (const auto bytes = jsonb_from_text(text, nullptr, &why)) return Value::jsonb(*bytes);
  } else {
    const auto error = find_json_error(text);
    if (!error) return Value::json(text);
    why = fmt::format("invalid JSON: {}", error->message());
  }
  parser.refuse(SqlError(SqlError::InvalidValue, std::move(why)));
  return Value();
}

}  // namespace

bool at_special_call(const Parser& parser) noexcept {
  switch (parser.next().keyword()) {
    case K::Cast:
    case K::TryCast:
    case K::SafeCast:
    case K::Extract:
    case K::Ceil:
    case K::Floor:
    case K::Position:
    case K::Substring:
    case K::Substr:
    case K::Trim:
    case K::Overlay:
    case K::Convert:
    case K::Struct:
      return parser.next(1).symbol() == '(';
    case K::CurrentDate:
    case K::CurrentTime:
    case K::CurrentTimestamp:
    case K::Localtime:
    case K::Localtimestamp:
      return parser.next(1).symbol() != '(' && parser.next(1).symbol() != '.';
    default:
      return false;
  }
}

Expr parse_special_call(Parser& parser) {
  const size_t begin = parser.position();
  const Keyword word = parser.next().keyword();
  parser.accept(word);
  if (!parser.at('(')) return function(Text(keyword_text(word)), {});

  parser.attach_next();
  if (word == K::Overlay || word == K::Convert || word == K::Struct) {
    parser.skip_group();
    parser.refuse("expression: ", begin);
    return Expr();
  }
  parser.expect('(');
  Expr call = [&] {
    switch (word) {
      case K::Extract:
        return parse_extract(parser);
      case K::Ceil:
        return parse_rounding(parser, "CEIL");
      case K::Floor:
        return parse_rounding(parser, "FLOOR");
      case K::Position:
        return parse_position(parser);
      case K::Substring:
      case K::Substr:
        return parse_substring(parser);
      case K::Trim:
        return parse_trim(parser);
      default:
        return parse_cast(parser);
    }
  }();
  parser.expect(')');
  return call;
}

bool at_typed_text(const Parser& parser) noexcept {
  size_t ahead = 1;
  if (parser.next(1).symbol() == '(' && parser.next(2).kind == Token::Number &&
      parser.next(3).symbol() == ')')
    ahead = 4;
  const Keyword word = parser.next(ahead).keyword();
  if (word == K::With || word == K::Without)
    ahead += 3;
  else if (word == K::Precision || word == K::Varying)
    ahead += 1;
  return parser.next(ahead).kind == Token::Text && is_type_name(parser.next_text());
}

Expr parse_typed_text(Parser& parser) {
  const DataType type = parse_type(parser);
  if (parser.next().kind != Token::Text) parser.fail("a string");
  const Text text = parser.take_text();
  switch (type.tag) {
    case ValueTag::Date:
      return LiteralExpr{parser.value_or_refusal([&] { return Value::date(parse_date_literal(text)); })};
    case ValueTag::Time:
      return LiteralExpr{parser.value_or_refusal([&] { return Value::time(parse_time_literal(text)); })};
    case ValueTag::Timestamp:
      // Where its zone is missing, a definition fails when it is computed, and the database opens.
      if (parser.extent() == Parser::StoredExpression && !try_parse_timestamp_literal(text)) break;
      return LiteralExpr{
          parser.value_or_refusal([&] { return Value::timestamp(parse_timestamp_literal(text)); })};
    default:
      break;
  }
  return CastExpr{boxed(LiteralExpr{Value::text(text)}), type};
}

Value parse_interval(Parser& parser) {
  const auto refuse = [&](std::string reason) {
    parser.refuse(SqlError(SqlError::InvalidIntervalLiteral, std::move(reason)));
  };
  parser.expect(K::Interval);
  const size_t begin = parser.position();
  std::string text;
  switch (parser.next().kind) {
    case Token::Text:
      text = parser.take_text().str();
      break;
    case Token::Number:
      text = parser.text_of(parser.take());
      break;
    case Token::DollarText:
    case Token::OtherLiteral:
      refuse(fmt::format("unsupported inner value: {}", parser.text_of(parser.take())));
      break;
    default:
      parse_expr(parser, strength::kCast);
      refuse("unsupported inner expr: " + parser.rendering(begin));
  }

  if (const DateTimeField* field = parse_interval_field(parser)) {
    if (field->interval_unit.empty())
      refuse(fmt::format("unsupported leading field: {}", field_label(field->name)));
    else if (field->name != "HOUR" || text.find(':') == std::string::npos)
      text = fmt::format("{} {}", text, field->interval_unit);
  }
  return parser.value_or_refusal([&] { return Value::interval(parse_interval_literal(text)); });
}

Expr parse_cast_target(Parser& parser, Expr operand) {
  const auto* literal = operand.as<LiteralExpr>();
  if (literal != nullptr && literal->value.is_null() && at_record_name(parser))
    return TypedNullRecordExpr{parser.take_name()};

  const DataType type = parse_type(parser);
  const bool is_json = type.tag == ValueTag::Json || type.tag == ValueTag::Jsonb;
  if (is_json && literal != nullptr && literal->value.tag() == ValueTag::Text)
    return LiteralExpr{json_constant(parser, literal->value.as_text(), type.tag)};
  return CastExpr{boxed(std::move(operand)), type};
}

}  // namespace vorlane
