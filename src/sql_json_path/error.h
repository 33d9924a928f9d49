#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "base/text.h"

namespace vorlane {

// Why a path could not be evaluated over a document. It is a value and no exception: inside a filter it may
// happen once for every element, where it only makes the answer unknown. The fields of each kind stand beside
// its name, in the order in which the constructor takes them.
class JsonPathEvalError {
 public:
  enum Kind : uint8_t {
    NoSuchKey,  // key
    ArrayAccessorNotArray,
    WildcardArrayAccessorNotArray,
    MemberAccessorNotObject,
    WildcardMemberAccessorNotObject,
    SubscriptOutOfBounds,
    SubscriptOutOfIntegerRange,
    SubscriptNotSingleNumber,
    NoSuchVariable,  // name
    VarsNotObject,
    UnaryOperandNotNumeric,        // operator
    LeftOperandNotSingleNumeric,   // operator
    RightOperandNotSingleNumeric,  // operator
    MethodNeedsNumeric,            // method
    SizeNeedsArray,
    KeyValueNeedsObject,
    DivideByZero,
    NumericOverflow,
    SingleBooleanExpected,
    DatetimeNeedsString,
    DatetimeFormatNotRecognized,  // text
    ZonedButNotTimed,
    InvalidDatetimeInput,    // text
    InvalidFormatSeparator,  // text
    InvalidFieldValue,       // value, field
    TrailingCharacters,
    UnmatchedFormatCharacter,  // text
    InputTooShort,
    TimeZoneUsageRequired,         // source type, target type
    InvalidDatetimeTemplate,       // text
    UnsupportedTemplateDirective,  // directive
    MethodNeedsStringOrNumeric,    // method
    InvalidMethodArgument,         // argument, method, type
    BooleanMethodNeedsScalar,
    StringMethodNeedsScalar,
    MethodNeedsString,          // method
    MethodFormatNotRecognized,  // method, text
    NanOrInfinityNotAllowed,    // method
    PrecisionOutOfRange,        // precision
    ScaleOutOfRange,            // scale
    DecimalPrecisionNotInteger,
    DecimalScaleNotInteger,
    TimePrecisionNotInteger,  // method
  };

  explicit JsonPathEvalError(Kind kind, Text first = {}, Text second = {}, Text third = {}) noexcept
      : kind_(kind), fields_{std::move(first), std::move(second), std::move(third)} {}

  Kind kind() const noexcept { return kind_; }
  std::string message() const;

  // The silent mode of the SQL functions hides all other errors.
  bool is_always_reported() const noexcept {
    return kind_ == NoSuchVariable || kind_ == TimeZoneUsageRequired;
  }

 private:
  Kind kind_;
  std::array<Text, 3> fields_;
};

}  // namespace vorlane
