#include "sql_json_path/error.h"

#include <fmt/format.h>

namespace vorlane {
namespace {

// In the order of JsonPathEvalError::Kind.
constexpr std::array<const char*, JsonPathEvalError::TimePrecisionNotInteger + 1> kMessages = {{
    "JSON object does not contain key \"{}\"",
    "jsonpath array accessor can only be applied to an array",
    "jsonpath wildcard array accessor can only be applied to an array",
    "jsonpath member accessor can only be applied to an object",
    "jsonpath wildcard member accessor can only be applied to an object",
    "jsonpath array subscript is out of bounds",
    "jsonpath array subscript is out of integer range",
    "jsonpath array subscript is not a single numeric value",
    "could not find jsonpath variable \"{}\"",
    "\"vars\" argument is not an object",
    "operand of unary jsonpath operator {} is not a numeric value",
    "left operand of jsonpath operator {} is not a single numeric value",
    "right operand of jsonpath operator {} is not a single numeric value",
    "jsonpath item method .{}() can only be applied to a numeric value",
    "jsonpath item method .size() can only be applied to an array",
    "jsonpath item method .keyvalue() can only be applied to an object",
    "division by zero",
    "value overflows numeric format",
    "single boolean result is expected",
    "jsonpath item method .datetime() can only be applied to a string",
    "datetime format is not recognized: {}",
    "datetime format is zoned but not timed",
    "invalid datetime input: {}",
    "invalid datetime format separator: {}",
    "invalid value {} for {}",
    "trailing characters remain in input string after datetime format",
    "unmatched format character {}",
    "input string is too short for datetime format",
    "cannot convert value from {} to {} without time zone usage",
    "invalid datetime template: {}",
    "template directive {} is not supported by jsonpath",
    "jsonpath item method .{}() can only be applied to a string or numeric value",
    "argument \"{}\" of jsonpath item method .{}() is invalid for type {}",
    "jsonpath item method .boolean() can only be applied to a boolean, string, or numeric value",
    "jsonpath item method .string() can only be applied to a boolean, string, numeric, or datetime value",
    "jsonpath item method .{}() can only be applied to a string",
    "{} format is not recognized: \"{}\"",
    "NaN or Infinity is not allowed for jsonpath item method .{}()",
    "NUMERIC precision {} must be between 1 and 1000",
    "NUMERIC scale {} must be between -1000 and 1000",
    "precision of jsonpath item method .decimal() is out of range for type integer",
    "scale of jsonpath item method .decimal() is out of range for type integer",
    "time precision of jsonpath item method .{}() is out of range for type integer",
}};
static_assert(kMessages.back() != nullptr, "a kind lacks its text");

}  // namespace

std::string JsonPathEvalError::message() const {
  return fmt::format(fmt::runtime(kMessages[kind_]), fields_[0].view(), fields_[1].view(), fields_[2].view());
}

}  // namespace vorlane
