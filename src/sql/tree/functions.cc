#include "sql/tree/functions.h"

#include <fmt/format.h>

#include <algorithm>

#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

using enum FunctionKind;

constexpr size_t kAny = SIZE_MAX;
constexpr Arity kAnyNumber = {0, kAny};  // or the function checks it
constexpr Arity exactly(size_t count) { return {count, count, "{0} requires {1} argument(s), got {2}"}; }
constexpr Arity at_least(size_t count) {
  return {count, kAny, "{0} requires at least {1} argument(s), got {2}"};
}
constexpr Arity kOneOrTwo = {1, 2, "{0} requires 1 or 2 arguments"};
constexpr Arity kTwoOrThree = {2, 3, "{0} requires 2 or 3 arguments"};
constexpr Arity kThreeOrFour = {3, 4, "{0} requires 3 or 4 arguments"};
constexpr Arity kAtLeastOne = {1, kAny, "{0} requires at least 1 argument"};

constexpr FunctionTraits kFunctions[] = {
    {"ABS", Scalar, exactly(1)},
    {"AGE", Scalar, {1, 2, "{0} requires 2 argument(s), got {2}"}, Reads::ClockForOneArgument},
    {"ARRAY_AGG", ForeignAggregate, kAnyNumber},
    {"AT_TIMEZONE", Scalar, exactly(2), Reads::ZoneRules},
    {"AVG", Aggregate, kAnyNumber},
    {"AVG", Window, exactly(1)},
    {"BIT_AND", ForeignAggregate, kAnyNumber},
    {"BIT_OR", ForeignAggregate, kAnyNumber},
    {"BOOL_AND", ForeignAggregate, kAnyNumber},
    {"BOOL_OR", ForeignAggregate, kAnyNumber},
    {"CEIL", Scalar, exactly(1)},
    {"CEILING", Scalar, exactly(1)},
    {"CLOCK_TIMESTAMP", Scalar, exactly(0), Reads::AnewEachCall},
    {"CONCAT", Scalar, kAnyNumber, Reads::Nothing, ValueTag::Text},
    {"COUNT", Aggregate, kAnyNumber},
    {"COUNT", Window, {0, 1}},
    {"CURRENT_DATE", Scalar, exactly(0), Reads::Clock},
    {"CURRENT_TIME", Scalar, kAnyNumber, Reads::Clock},
    {"CURRENT_TIMESTAMP", Scalar, kAnyNumber, Reads::Clock},
    {"DATE", Scalar, kAnyNumber, Reads::ClockForNow},
    {"DATEPART", Scalar, exactly(2)},
    {"DATETIME", Scalar, kAnyNumber, Reads::ClockForNow},
    {"DATE_BIN", Scalar, exactly(3)},
    {"DATE_PART", Scalar, exactly(2)},
    {"DATE_TRUNC", Scalar, kTwoOrThree},
    {"DENSE_RANK", Window, exactly(0)},
    {"EVERY", ForeignAggregate, kAnyNumber},
    {"EXTRACT", Scalar, exactly(2)},
    {"FIRST_VALUE", Window, exactly(1)},
    {"FLOOR", Scalar, exactly(1)},
    {"GREATEST", Scalar, at_least(1)},
    {"GROUP_CONCAT", ForeignAggregate, kAnyNumber},
    {"HEX", Scalar, exactly(1), Reads::Nothing, ValueTag::Text},
    {"INSTR", Scalar, exactly(2)},
    {"ISFINITE", Scalar, exactly(1)},
    {"JSONB_AGG", Aggregate, kAnyNumber},
    {"JSONB_ARRAY_ELEMENTS", Table, kAnyNumber},
    {"JSONB_ARRAY_ELEMENTS_TEXT", Table, kAnyNumber},
    {"JSONB_ARRAY_LENGTH", Scalar, exactly(1)},
    {"JSONB_BUILD_ARRAY", Scalar, kAnyNumber},
    {"JSONB_BUILD_OBJECT", Scalar, kAnyNumber},
    {"JSONB_EACH", Table, kAnyNumber},
    {"JSONB_EACH_TEXT", Table, kAnyNumber},
    {"JSONB_EXTRACT_PATH", Scalar, kAtLeastOne},
    {"JSONB_EXTRACT_PATH_TEXT", Scalar, kAtLeastOne},
    {"JSONB_HAS_ALL_KEYS", Scalar, exactly(2)},
    {"JSONB_HAS_ANY_KEY", Scalar, exactly(2)},
    {"JSONB_HAS_KEY", Scalar, exactly(2)},
    {"JSONB_INSERT", Scalar, kThreeOrFour},
    {"JSONB_OBJECT_AGG", Aggregate, exactly(2)},
    {"JSONB_OBJECT_KEYS", Table, kAnyNumber},
    {"JSONB_OBJECT_LENGTH", Scalar, exactly(1)},
    {"JSONB_PATH_EXISTS", Scalar, at_least(2), Reads::SessionZoneByPath},
    {"JSONB_PATH_EXISTS_TZ", Scalar, at_least(2), Reads::SessionZone},
    {"JSONB_PATH_MATCH", Scalar, at_least(2), Reads::SessionZoneByPath},
    {"JSONB_PATH_MATCH_TZ", Scalar, at_least(2), Reads::SessionZone},
    {"JSONB_PATH_QUERY_ARRAY", Scalar, at_least(2), Reads::SessionZoneByPath},
    {"JSONB_PATH_QUERY_ARRAY_TZ", Scalar, at_least(2), Reads::SessionZone},
    {"JSONB_PATH_QUERY_FIRST", Scalar, at_least(2), Reads::SessionZoneByPath},
    {"JSONB_PATH_QUERY_FIRST_TZ", Scalar, at_least(2), Reads::SessionZone},
    {"JSONB_PATH_QUERY_TZ", Scalar, at_least(2), Reads::SessionZone},
    {"JSONB_POPULATE_RECORD", Table, kAnyNumber},
    {"JSONB_POPULATE_RECORDSET", Table, kAnyNumber},
    {"JSONB_PRETTY", Scalar, exactly(1)},
    {"JSONB_SET", Scalar, kThreeOrFour},
    {"JSONB_STRIP_NULLS", Scalar, exactly(1)},
    {"JSONB_TYPEOF", Scalar, exactly(1)},
    {"JSON_AGG", Aggregate, kAnyNumber},
    {"JSON_ARRAY_ELEMENTS", Table, kAnyNumber},
    {"JSON_ARRAY_ELEMENTS_TEXT", Table, kAnyNumber},
    {"JSON_ARRAY_LENGTH", Scalar, exactly(1)},
    {"JSON_BUILD_ARRAY", Scalar, kAnyNumber},
    {"JSON_BUILD_OBJECT", Scalar, kAnyNumber},
    {"JSON_EACH", Table, kAnyNumber},
    {"JSON_EACH_TEXT", Table, kAnyNumber},
    {"JSON_EXISTS", Scalar, exactly(2), Reads::SessionZoneByPath},
    {"JSON_EXTRACT", Scalar, exactly(2)},
    {"JSON_EXTRACT_PATH", Scalar, kAtLeastOne},
    {"JSON_EXTRACT_PATH_TEXT", Scalar, kAtLeastOne},
    {"JSON_HAS_ALL_KEYS", Scalar, exactly(2)},
    {"JSON_HAS_ANY_KEY", Scalar, exactly(2)},
    {"JSON_HAS_KEY", Scalar, exactly(2)},
    {"JSON_INSERT", Scalar, kThreeOrFour},
    {"JSON_OBJECT", Scalar, kAnyNumber},
    {"JSON_OBJECT_AGG", Aggregate, exactly(2)},
    {"JSON_OBJECT_KEYS", Table, kAnyNumber},
    {"JSON_OBJECT_LENGTH", Scalar, exactly(1)},
    {"JSON_PRETTY", Scalar, exactly(1)},
    {"JSON_QUERY", Scalar, exactly(2), Reads::SessionZoneByPath},
    {"JSON_SET", Scalar, kThreeOrFour},
    {"JSON_STRIP_NULLS", Scalar, exactly(1)},
    {"JSON_TYPEOF", Scalar, exactly(1)},
    {"JSON_VALID", Scalar, exactly(1)},
    {"JSON_VALUE", Scalar, exactly(2), Reads::SessionZoneByPath},
    {"JULIANDAY", Scalar, kAtLeastOne},
    {"JUSTIFY_DAYS", Scalar, exactly(1)},
    {"JUSTIFY_HOURS", Scalar, exactly(1)},
    {"JUSTIFY_INTERVAL", Scalar, exactly(1)},
    {"LAG", Window, {1, 3}},
    {"LAST_VALUE", Window, exactly(1)},
    {"LEAD", Window, {1, 3}},
    {"LEAST", Scalar, at_least(1)},
    {"LENGTH", Scalar, exactly(1)},
    {"LOCALTIME", Scalar, kAnyNumber, Reads::Clock},
    {"LOCALTIMESTAMP", Scalar, kAnyNumber, Reads::Clock},
    {"LOWER", Scalar, exactly(1), Reads::Nothing, ValueTag::Text},
    {"LTRIM", Scalar, kOneOrTwo, Reads::Nothing, ValueTag::Text},
    {"MAKE_DATE", Scalar, exactly(3)},
    {"MAKE_INTERVAL", Scalar, {0, 7, "{0} accepts at most 7 arguments"}},
    {"MAKE_TIME", Scalar, exactly(3)},
    {"MAKE_TIMESTAMP", Scalar, exactly(6)},
    {"MAX", Scalar, at_least(2)},
    {"MAX", Aggregate, exactly(1)},
    {"MAX", Window, exactly(1)},
    {"MIN", Scalar, at_least(2)},
    {"MIN", Aggregate, exactly(1)},
    {"MIN", Window, exactly(1)},
    {"NOW", Scalar, exactly(0), Reads::Clock},
    {"NTILE", Window, exactly(1)},
    {"NUMNODE", Scalar, kAnyNumber},
    {"PHRASETO_TSQUERY", Scalar, kAnyNumber, Reads::Nothing, ValueTag::TsQuery},
    {"PLAINTO_TSQUERY", Scalar, kAnyNumber, Reads::Nothing, ValueTag::TsQuery},
    {"RAND", ForeignScalar, kAnyNumber, Reads::AnewEachCall},
    {"RANDOM", Scalar, exactly(0), Reads::AnewEachCall},
    {"RANK", Window, exactly(0)},
    {"REPLACE", Scalar, exactly(3), Reads::Nothing, ValueTag::Text},
    {"ROUND", Scalar, kOneOrTwo},
    {"ROW_NUMBER", Window, exactly(0)},
    {"ROW_TO_JSON", Scalar, exactly(1)},
    {"ROW_TO_JSONB", Scalar, exactly(1)},
    {"RTRIM", Scalar, kOneOrTwo, Reads::Nothing, ValueTag::Text},
    {"SETWEIGHT", Scalar, kAnyNumber},
    {"SIGN", Scalar, exactly(1)},
    {"SQRT", Scalar, exactly(1)},
    {"STATEMENT_TIMESTAMP", Scalar, exactly(0), Reads::Clock},
    {"STDDEV", ForeignAggregate, kAnyNumber},
    {"STDDEV_POP", ForeignAggregate, kAnyNumber},
    {"STDDEV_SAMP", ForeignAggregate, kAnyNumber},
    {"STRFTIME", Scalar, {2, kAny, "{0} requires format + value"}},
    {"STRING_AGG", ForeignAggregate, kAnyNumber},
    {"STRIP", Scalar, kAnyNumber},
    {"SUBSTR", Scalar, kTwoOrThree, Reads::Nothing, ValueTag::Text},
    {"SUBSTRING", Scalar, kTwoOrThree, Reads::Nothing, ValueTag::Text},
    {"SUM", Aggregate, kAnyNumber},
    {"SUM", Window, exactly(1)},
    {"TIME", Scalar, kAnyNumber, Reads::ClockForNow},
    {"TIMEDIFF", Scalar, exactly(2)},
    {"TO_JSON", Scalar, exactly(1)},
    {"TO_JSONB", Scalar, exactly(1)},
    {"TO_TSQUERY", Scalar, kAnyNumber, Reads::Nothing, ValueTag::TsQuery},
    {"TO_TSVECTOR", Scalar, kAnyNumber, Reads::Nothing, ValueTag::TsVector},
    {"TRANSACTION_TIMESTAMP", Scalar, exactly(0), Reads::Clock},
    {"TRIM", Scalar, kOneOrTwo, Reads::Nothing, ValueTag::Text},
    {"TS_HEADLINE", Scalar, kAnyNumber},
    {"TS_LEXIZE", Scalar, kAnyNumber},
    {"TS_RANK", Scalar, kAnyNumber},
    {"TS_RANK_CD", Scalar, kAnyNumber},
    {"TYPEOF", Scalar, exactly(1), Reads::Nothing, ValueTag::Text},
    {"UNIXEPOCH", Scalar, kAtLeastOne},
    {"UPPER", Scalar, exactly(1), Reads::Nothing, ValueTag::Text},
    {"VARIANCE", ForeignAggregate, kAnyNumber},
    {"VAR_POP", ForeignAggregate, kAnyNumber},
    {"VAR_SAMP", ForeignAggregate, kAnyNumber},
    {"WEBSEARCH_TO_TSQUERY", Scalar, kAnyNumber, Reads::Nothing, ValueTag::TsQuery},
};
static_assert(std::ranges::is_sorted(kFunctions, {}, &FunctionTraits::name));

}  // namespace

std::span<const FunctionTraits> all_functions() noexcept { return kFunctions; }

const FunctionTraits* find_function(std::string_view name, FunctionKind kind) noexcept {
  const auto* function = std::ranges::lower_bound(kFunctions, name, {}, &FunctionTraits::name);
  for (; function != std::end(kFunctions) && function->name == name; ++function)
    if (function->kind == kind) return function;
  return nullptr;
}

bool has_function(std::string_view name, FunctionKind kind, size_t argument_count) noexcept {
  const FunctionTraits* const function = find_function(name, kind);
  return function != nullptr && function->arity.admits(argument_count);
}

void refuse_scalar_call(std::string_view name, size_t argument_count) {
  const FunctionTraits* const function = find_function(name, Scalar);
  if (function == nullptr) throw SqlError(SqlError::Unsupported, fmt::format("scalar function: {}", name));
  const Arity& arity = function->arity;
  throw invalid_value(fmt::format(fmt::runtime(arity.message), name, arity.least, argument_count));
}

}  // namespace vorlane
