#include "sql_json_path/number_methods.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "sql_json_path/numeric.h"
#include "sql_json_path/scanner.h"

namespace vorlane {
namespace {

using Fault = JsonPathEvalError;

bool is_infinity(std::string_view text) {
  return equals_ignore_case(text, "inf") || equals_ignore_case(text, "infinity");
}

// "nan", also with a remark in parentheses.
bool is_nan(std::string_view text) {
  if (!starts_with_ignore_case(text, "nan")) return false;
  const std::string_view remark = text.substr(3);
  return remark.empty() || (remark.size() >= 2 && remark.front() == '(' && remark.back() == ')' &&
                            std::all_of(remark.begin() + 1, remark.end() - 1, is_in_path_word));
}

// With 15 significant digits.
std::string double_text(double value) {
  const std::string text = fmt::format("{:.14e}", value);
  const size_t mark = text.find('e');
  const size_t end = text.find_last_not_of('0', mark - 1) + 1;
  return canonical_number_text(text.substr(0, end) + text.substr(mark));
}

bool give_double(const MethodCall& call) {
  if (call.item.is(JsonValue::Number)) {
    const std::string text = canonical_number_text(call.item.json()->number());
    return parse_double(text) ? call.give_item() : call.fail_argument(text, "double precision");
  }
  if (!call.item.is(JsonValue::String))
    return call.fail(Fault::MethodNeedsStringOrNumeric, call.method.name());
  const Text& text = call.item.json()->string();
  std::string_view unsigned_text = trim_ascii_space(text);
  take_sign(unsigned_text);
  if (is_nan(unsigned_text) || is_infinity(unsigned_text))
    return call.fail(Fault::NanOrInfinityNotAllowed, call.method.name());
  const auto value = parse_double(text);
  return value ? call.give(JsonValue::number(double_text(*value)))
               : call.fail_argument(text, "double precision");
}

// .ceiling(), .floor() and .abs().
bool give_rounded(const MethodCall& call) {
  if (!call.item.is(JsonValue::Number)) return call.fail(Fault::MethodNeedsNumeric, call.method.name());
  auto number = parse_exact_numeric(call.item.json()->number());
  std::optional<std::string> result;
  if (number && call.method.kind == ItemMethod::Ceiling) {
    result = ceiling_text(*std::move(number));
  } else if (number && call.method.kind == ItemMethod::Floor) {
    result = floor_text(*std::move(number));
  } else if (number) {
    number->negative = false;
    result = render_exact_numeric(*number, number->scale);
  }
  return result ? call.give(JsonValue::number(*result)) : call.fail(Fault::NumericOverflow);
}

bool give_integer(const MethodCall& call) {
  std::string text;
  std::optional<IntegerLiteral> value;
  if (call.item.is(JsonValue::String)) {
    text = call.item.json()->string();
    value = parse_integer_literal(text);
  } else if (call.item.is(JsonValue::Number)) {
    text = canonical_number_text(call.item.json()->number());
    if (auto number = parse_exact_numeric(text)) {
      round_half_away(*number, 0);
      value = parse_integer_literal(render_exact_numeric(*number, 0));
    }
  } else {
    return call.fail(Fault::MethodNeedsStringOrNumeric, call.method.name());
  }
  const bool fits =
      value && !value->out_of_range && (call.method.kind == ItemMethod::BigInt || fits_32_bits(value->value));
  return fits ? call.give(value->value)
              : call.fail_argument(text, call.method.kind == ItemMethod::BigInt ? "bigint" : "integer");
}

// .decimal() with a precision, of a number whose plain text is `text`.
bool give_decimal(const MethodCall& call, const ExactNumeric& number, const std::string& text) {
  const int64_t precision = *call.method.precision, scale = call.method.scale.value_or(0);
  if (!fits_32_bits(precision)) return call.fail(Fault::DecimalPrecisionNotInteger);
  if (!fits_32_bits(scale)) return call.fail(Fault::DecimalScaleNotInteger);
  if (precision < 1 || precision > 1000)
    return call.fail(Fault::PrecisionOutOfRange, std::to_string(precision));
  if (scale < -1000 || scale > 1000) return call.fail(Fault::ScaleOutOfRange, std::to_string(scale));
  const auto result = decimal_with_precision(number, precision, scale);
  return result ? call.give(JsonValue::number(*result)) : call.fail_argument(text, "numeric");
}

// .number() and .decimal().
bool give_numeric(const MethodCall& call) {
  const bool is_string = call.item.is(JsonValue::String);
  if (!is_string && !call.item.is(JsonValue::Number))
    return call.fail(Fault::MethodNeedsStringOrNumeric, call.method.name());
  const Text& text = is_string ? call.item.json()->string() : call.item.json()->number();
  std::string_view word = trim_ascii_space(text);
  const bool nan = equals_ignore_case(word, "nan");
  take_sign(word);
  if (nan || is_infinity(word)) return call.fail(Fault::NanOrInfinityNotAllowed, call.method.name());

  const auto number = parse_exact_numeric(text);
  if (!number) return call.fail_argument(text, "numeric");
  const std::string plain = render_exact_numeric(*number, number->scale);
  return call.method.precision ? give_decimal(call, *number, plain) : call.give(JsonValue::number(plain));
}

}  // namespace

bool apply_number_method(const MethodCall& call) {
  switch (call.method.kind) {
    case ItemMethod::Double:
      return give_double(call);
    case ItemMethod::BigInt:
    case ItemMethod::Integer:
      return give_integer(call);
    case ItemMethod::Number:
    case ItemMethod::Decimal:
      return give_numeric(call);
    default:
      return give_rounded(call);
  }
}

}  // namespace vorlane
