#include "json/number.h"

#include <cmath>

#include "base/float_digits.h"

namespace vorlane {
namespace {

// Powers of ten of the first digit between which a float is written without an exponent.
struct PlainRange {
  int first;
  int last;
};
constexpr PlainRange kPlainDoubles = {-5, 15};
constexpr PlainRange kPlainFloats = {-6, 12};

void append_plain(std::string& text, std::string_view digits, int exponent) {
  if (exponent < 0) {
    text += "0.";
    text.append(-exponent - 1, '0');
    text += digits;
    return;
  }
  const size_t before_point = exponent + 1;
  text += digits.substr(0, before_point);
  if (digits.size() > before_point) {
    text += '.';
    text += digits.substr(before_point);
  } else {
    text.append(before_point - digits.size(), '0');
    text += ".0";
  }
}

void append_scientific(std::string& text, std::string_view digits, int exponent) {
  text += digits[0];
  if (digits.size() > 1) {
    text += '.';
    text += digits.substr(1);
  }
  text += exponent < 0 ? "e-" : "e+";
  text += std::to_string(std::abs(exponent));
}

std::string lay_out(const FloatDigits& split, PlainRange plain) {
  const int exponent = split.point() - 1;
  std::string text;
  if (split.negative()) text += '-';
  if (exponent >= plain.first && exponent <= plain.last)
    append_plain(text, split.digits(), exponent);
  else
    append_scientific(text, split.digits(), exponent);
  return text;
}

}  // namespace

std::string json_float_text(double value) { return lay_out(FloatDigits(value), kPlainDoubles); }

std::optional<JsonValue> json_number_from_f32(float value) {
  if (!std::isfinite(value)) return std::nullopt;
  return JsonValue::number(lay_out(FloatDigits(value), kPlainFloats));
}

std::optional<JsonValue> json_number_from_f64(double value) {
  if (!std::isfinite(value)) return std::nullopt;
  return JsonValue::number(json_float_text(value));
}

JsonValue f64_to_json(std::optional<double> value) {
  return value ? json_number_from_f64(*value).value_or(nullptr) : nullptr;
}

JsonValue f32_to_json(std::optional<float> value) {
  return value ? json_number_from_f32(*value).value_or(nullptr) : nullptr;
}

}  // namespace vorlane
