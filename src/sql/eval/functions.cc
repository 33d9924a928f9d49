#include "sql/eval/functions.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <iterator>
#include <variant>
#include <vector>

#include "sql/datetime/entries.h"
#include "sql/eval/comparison.h"
#include "sql/eval/number_functions.h"
#include "sql/eval/string_functions.h"
#include "sql/fts/constructors.h"
#include "sql/fts/functions.h"
#include "sql/json/build.h"
#include "sql/json/edit.h"
#include "sql/json/inspect.h"
#include "sql/json/keys.h"
#include "sql/json/path_functions.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// How many arguments a function takes, and what it says of any other number: {0} is its name, {1} the least
// number, {2} the given one.
struct Arity {
  size_t least;
  size_t most;
  const char* message;
};

constexpr size_t kAny = SIZE_MAX;
constexpr Arity kAnyNumber = {0, kAny, ""};  // or the function checks it
constexpr Arity exactly(size_t count) { return {count, count, "{0} requires {1} argument(s), got {2}"}; }
constexpr Arity at_least(size_t count) {
  return {count, kAny, "{0} requires at least {1} argument(s), got {2}"};
}
constexpr Arity kOneOrTwo = {1, 2, "{0} requires 1 or 2 arguments"};
constexpr Arity kTwoOrThree = {2, 3, "{0} requires 2 or 3 arguments"};
constexpr Arity kThreeOrFour = {3, 4, "{0} requires 3 or 4 arguments"};
constexpr Arity kAtLeastOne = {1, kAny, "{0} requires at least 1 argument"};

// Which NULL arguments make the result NULL before the function is called.
enum class NullRule : uint8_t { None, First, FirstTwo, Any };

using Plain = Value (*)(std::span<const Value> arguments, const StatementContext& context);
using Choice = Value (*)(std::span<const Value> arguments, Collation collation);  // among the arguments
using Cancellable = Value (*)(std::span<const Value> arguments, const CancelFlag* cancel);

}  // namespace

struct ScalarFunction {
  std::string_view name;
  Arity arity;
  NullRule null_rule;
  std::variant<Plain, Choice, Cancellable> function;
};

namespace {

template <FtsConstructor kKind>
Value construct(std::span<const Value> arguments, const CancelFlag* cancel) {
  return eval_fts_constructor(kKind, arguments, cancel);
}

// The functions whose name says whether the result is JSON or JSONB.
using JsonMaker = Value (*)(std::span<const Value> arguments, ValueTag type, const CancelFlag* cancel);
template <JsonMaker kMake>
Value as_json(std::span<const Value> arguments, const CancelFlag* cancel) {
  return kMake(arguments, ValueTag::Json, cancel);
}
template <JsonMaker kMake>
Value as_jsonb(std::span<const Value> arguments, const CancelFlag* cancel) {
  return kMake(arguments, ValueTag::Jsonb, cancel);
}

using KeyTest = Value (*)(const Value& document, const Value& key, const CancelFlag* cancel);
template <KeyTest kTest>
Value test_keys(std::span<const Value> arguments, const CancelFlag* cancel) {
  return kTest(arguments[0], arguments[1], cancel);
}

// Every function that SQL can call by name, in the order of the names.
constexpr ScalarFunction kFunctions[] = {
    {"ABS", exactly(1), NullRule::Any, sql_abs},
    {"AGE", {1, 2, "{0} requires 2 argument(s), got {2}"}, NullRule::Any, sql_age},
    {"AT_TIMEZONE", exactly(2), NullRule::Any, sql_at_timezone},
    {"CEIL", exactly(1), NullRule::Any, sql_ceil},
    {"CEILING", exactly(1), NullRule::Any, sql_ceil},
    {"CLOCK_TIMESTAMP", exactly(0), NullRule::None, sql_clock_timestamp},
    {"CONCAT", kAnyNumber, NullRule::None, sql_concat},
    {"CURRENT_DATE", exactly(0), NullRule::None, sql_current_date},
    {"CURRENT_TIME", kAnyNumber, NullRule::None, sql_current_time},
    {"CURRENT_TIMESTAMP", kAnyNumber, NullRule::None, sql_current_timestamp},
    {"DATE", kAnyNumber, NullRule::First, sql_date},
    {"DATEPART", exactly(2), NullRule::Any, sql_extract},
    {"DATETIME", kAnyNumber, NullRule::First, sql_datetime},
    {"DATE_BIN", exactly(3), NullRule::Any, sql_date_bin},
    {"DATE_PART", exactly(2), NullRule::Any, sql_extract},
    {"DATE_TRUNC", kTwoOrThree, NullRule::FirstTwo, sql_date_trunc},
    {"EXTRACT", exactly(2), NullRule::Any, sql_extract},
    {"FLOOR", exactly(1), NullRule::Any, sql_floor},
    {"GREATEST", at_least(1), NullRule::None, sql_greatest},
    {"HEX", exactly(1), NullRule::Any, sql_hex},
    {"INSTR", exactly(2), NullRule::Any, sql_instr},
    {"ISFINITE", exactly(1), NullRule::Any, sql_isfinite},
    {"JSONB_ARRAY_LENGTH", exactly(1), NullRule::First, eval_json_array_length},
    {"JSONB_BUILD_ARRAY", kAnyNumber, NullRule::None, as_jsonb<eval_json_build_array>},
    {"JSONB_BUILD_OBJECT", kAnyNumber, NullRule::None, as_jsonb<eval_json_build_object>},
    {"JSONB_EXTRACT_PATH", kAtLeastOne, NullRule::First, as_jsonb<eval_json_extract_path>},
    {"JSONB_EXTRACT_PATH_TEXT", kAtLeastOne, NullRule::First, eval_json_extract_path_text},
    {"JSONB_HAS_ALL_KEYS", exactly(2), NullRule::FirstTwo, test_keys<eval_json_has_all_keys>},
    {"JSONB_HAS_ANY_KEY", exactly(2), NullRule::FirstTwo, test_keys<eval_json_has_any_key>},
    {"JSONB_HAS_KEY", exactly(2), NullRule::FirstTwo, test_keys<eval_json_has_key>},
    {"JSONB_INSERT", kThreeOrFour, NullRule::First, as_jsonb<eval_json_insert>},
    {"JSONB_OBJECT_LENGTH", exactly(1), NullRule::First, eval_json_object_length},
    {"JSONB_PATH_EXISTS", at_least(2), NullRule::FirstTwo, eval_jsonb_path_exists},
    {"JSONB_PATH_EXISTS_TZ", at_least(2), NullRule::FirstTwo, eval_jsonb_path_exists_tz},
    {"JSONB_PATH_MATCH", at_least(2), NullRule::FirstTwo, eval_jsonb_path_match},
    {"JSONB_PATH_MATCH_TZ", at_least(2), NullRule::FirstTwo, eval_jsonb_path_match_tz},
    {"JSONB_PATH_QUERY_ARRAY", at_least(2), NullRule::FirstTwo, eval_jsonb_path_query_array},
    {"JSONB_PATH_QUERY_ARRAY_TZ", at_least(2), NullRule::FirstTwo, eval_jsonb_path_query_array_tz},
    {"JSONB_PATH_QUERY_FIRST", at_least(2), NullRule::FirstTwo, eval_jsonb_path_query_first},
    {"JSONB_PATH_QUERY_FIRST_TZ", at_least(2), NullRule::FirstTwo, eval_jsonb_path_query_first_tz},
    {"JSONB_PATH_QUERY_TZ", at_least(2), NullRule::FirstTwo, eval_jsonb_path_query_first_tz},
    {"JSONB_PRETTY", exactly(1), NullRule::First, eval_json_pretty},
    {"JSONB_SET", kThreeOrFour, NullRule::First, as_jsonb<eval_json_set>},
    {"JSONB_STRIP_NULLS", exactly(1), NullRule::First, as_jsonb<eval_json_strip_nulls>},
    {"JSONB_TYPEOF", exactly(1), NullRule::First, eval_json_typeof},
    {"JSON_ARRAY_LENGTH", exactly(1), NullRule::First, eval_json_array_length},
    {"JSON_BUILD_ARRAY", kAnyNumber, NullRule::None, as_json<eval_json_build_array>},
    {"JSON_BUILD_OBJECT", kAnyNumber, NullRule::None, as_json<eval_json_build_object>},
    {"JSON_EXISTS", exactly(2), NullRule::FirstTwo, eval_json_exists},
    {"JSON_EXTRACT", exactly(2), NullRule::FirstTwo, eval_json_extract},
    {"JSON_EXTRACT_PATH", kAtLeastOne, NullRule::First, as_json<eval_json_extract_path>},
    {"JSON_EXTRACT_PATH_TEXT", kAtLeastOne, NullRule::First, eval_json_extract_path_text},
    {"JSON_HAS_ALL_KEYS", exactly(2), NullRule::FirstTwo, test_keys<eval_json_has_all_keys>},
    {"JSON_HAS_ANY_KEY", exactly(2), NullRule::FirstTwo, test_keys<eval_json_has_any_key>},
    {"JSON_HAS_KEY", exactly(2), NullRule::FirstTwo, test_keys<eval_json_has_key>},
    {"JSON_INSERT", kThreeOrFour, NullRule::First, as_json<eval_json_insert>},
    {"JSON_OBJECT", kAnyNumber, NullRule::None, eval_json_object},
    {"JSON_OBJECT_LENGTH", exactly(1), NullRule::First, eval_json_object_length},
    {"JSON_PRETTY", exactly(1), NullRule::First, eval_json_pretty},
    {"JSON_QUERY", exactly(2), NullRule::FirstTwo, eval_json_query},
    {"JSON_SET", kThreeOrFour, NullRule::First, as_json<eval_json_set>},
    {"JSON_STRIP_NULLS", exactly(1), NullRule::First, as_json<eval_json_strip_nulls>},
    {"JSON_TYPEOF", exactly(1), NullRule::First, eval_json_typeof},
    {"JSON_VALID", exactly(1), NullRule::First, eval_json_valid},
    {"JSON_VALUE", exactly(2), NullRule::FirstTwo, eval_json_value},
    {"JULIANDAY", kAtLeastOne, NullRule::First, sql_julianday},
    {"JUSTIFY_DAYS", exactly(1), NullRule::Any, sql_justify_days},
    {"JUSTIFY_HOURS", exactly(1), NullRule::Any, sql_justify_hours},
    {"JUSTIFY_INTERVAL", exactly(1), NullRule::Any, sql_justify_interval},
    {"LEAST", at_least(1), NullRule::None, sql_least},
    {"LENGTH", exactly(1), NullRule::Any, sql_length},
    {"LOCALTIME", kAnyNumber, NullRule::None, sql_localtime},
    {"LOCALTIMESTAMP", kAnyNumber, NullRule::None, sql_localtimestamp},
    {"LOWER", exactly(1), NullRule::Any, sql_lower},
    {"LTRIM", kOneOrTwo, NullRule::Any, sql_ltrim},
    {"MAKE_DATE", exactly(3), NullRule::Any, sql_make_date},
    {"MAKE_INTERVAL", {0, 7, "{0} accepts at most 7 arguments"}, NullRule::None, sql_make_interval},
    {"MAKE_TIME", exactly(3), NullRule::Any, sql_make_time},
    {"MAKE_TIMESTAMP", exactly(6), NullRule::Any, sql_make_timestamp},
    {"MAX", at_least(2), NullRule::Any, sql_max},
    {"MIN", at_least(2), NullRule::Any, sql_min},
    {"NOW", exactly(0), NullRule::None, sql_now},
    {"NUMNODE", kAnyNumber, NullRule::None, eval_numnode},
    {"PHRASETO_TSQUERY", kAnyNumber, NullRule::None, construct<FtsConstructor::PhraseToTsQuery>},
    {"PLAINTO_TSQUERY", kAnyNumber, NullRule::None, construct<FtsConstructor::PlainToTsQuery>},
    {"RANDOM", exactly(0), NullRule::None, sql_random},
    {"REPLACE", exactly(3), NullRule::FirstTwo, sql_replace},
    {"ROUND", kOneOrTwo, NullRule::Any, sql_round},
    {"ROW_TO_JSON", exactly(1), NullRule::None, as_json<eval_to_json>},
    {"ROW_TO_JSONB", exactly(1), NullRule::None, as_jsonb<eval_to_json>},
    {"RTRIM", kOneOrTwo, NullRule::Any, sql_rtrim},
    {"SETWEIGHT", kAnyNumber, NullRule::None, eval_setweight},
    {"SIGN", exactly(1), NullRule::Any, sql_sign},
    {"SQRT", exactly(1), NullRule::Any, sql_sqrt},
    {"STATEMENT_TIMESTAMP", exactly(0), NullRule::None, sql_statement_timestamp},
    {"STRFTIME", {2, kAny, "{0} requires format + value"}, NullRule::FirstTwo, sql_strftime},
    {"STRIP", kAnyNumber, NullRule::None, eval_strip},
    {"SUBSTR", kTwoOrThree, NullRule::Any, sql_substr},
    {"SUBSTRING", kTwoOrThree, NullRule::Any, sql_substr},
    {"TIME", kAnyNumber, NullRule::First, sql_time},
    {"TIMEDIFF", exactly(2), NullRule::Any, sql_timediff},
    {"TO_JSON", exactly(1), NullRule::First, as_json<eval_to_json>},
    {"TO_JSONB", exactly(1), NullRule::First, as_jsonb<eval_to_json>},
    {"TO_TSQUERY", kAnyNumber, NullRule::None, construct<FtsConstructor::ToTsQuery>},
    {"TO_TSVECTOR", kAnyNumber, NullRule::None, construct<FtsConstructor::ToTsVector>},
    {"TRANSACTION_TIMESTAMP", exactly(0), NullRule::None, sql_now},
    {"TRIM", kOneOrTwo, NullRule::Any, sql_trim},
    {"TS_HEADLINE", kAnyNumber, NullRule::None, eval_ts_headline},
    {"TS_LEXIZE", kAnyNumber, NullRule::None, eval_ts_lexize},
    {"TS_RANK", kAnyNumber, NullRule::None, eval_ts_rank},
    {"TS_RANK_CD", kAnyNumber, NullRule::None, eval_ts_rank_cd},
    {"TYPEOF", exactly(1), NullRule::None, sql_typeof},
    {"UNIXEPOCH", kAtLeastOne, NullRule::First, sql_unixepoch},
    {"UPPER", exactly(1), NullRule::Any, sql_upper},
    {"WEBSEARCH_TO_TSQUERY", kAnyNumber, NullRule::None, construct<FtsConstructor::WebSearchToTsQuery>},
};

constexpr bool by_name(const ScalarFunction& a, const ScalarFunction& b) { return a.name < b.name; }
static_assert(std::is_sorted(std::begin(kFunctions), std::end(kFunctions), by_name));

// The values of the arguments. Most functions have few, and those need no memory of their own.
class ArgumentValues {
 public:
  ArgumentValues(std::span<const Expr> exprs, const EvalContext& context) {
    Value* values = few_.data();
    if (exprs.size() > few_.size()) {
      many_.resize(exprs.size());
      values = many_.data();
    }
    for (size_t i = 0; i < exprs.size(); ++i) values[i] = eval_expr(exprs[i], context);
    all_ = {values, exprs.size()};
  }
  ArgumentValues(const ArgumentValues&) = delete;
  ArgumentValues& operator=(const ArgumentValues&) = delete;

  std::span<const Value> all() const noexcept { return all_; }

 private:
  std::array<Value, 4> few_;
  std::vector<Value> many_;
  std::span<const Value> all_;
};

void check_arity(const ScalarFunction& function, size_t given) {
  const Arity& arity = function.arity;
  if (given >= arity.least && given <= arity.most) return;
  throw SqlError(SqlError::InvalidValue,
                 fmt::format(fmt::runtime(arity.message), function.name, arity.least, given));
}

bool gives_null(NullRule rule, std::span<const Value> arguments) {
  const size_t looked_at = rule == NullRule::None       ? 0
                           : rule == NullRule::First    ? 1
                           : rule == NullRule::FirstTwo ? 2
                                                        : arguments.size();
  const auto first = arguments.first(std::min(looked_at, arguments.size()));
  return std::any_of(first.begin(), first.end(), [](const Value& value) { return value.is_null(); });
}

// The first collation that any argument has: written on it, or that of the column it reads.
Collation argument_collation(std::span<const Expr> arguments, const ColumnScope& scope) {
  for (const Expr& argument : arguments)
    if (const auto collation = effective_collation(argument, scope)) return *collation;
  return Collation::Binary;
}

}  // namespace

const ScalarFunction* find_scalar_function(std::string_view name) noexcept {
  const auto found = std::lower_bound(std::begin(kFunctions), std::end(kFunctions), name,
                                      [](const ScalarFunction& f, std::string_view n) { return f.name < n; });
  return found != std::end(kFunctions) && found->name == name ? found : nullptr;
}

Value call_scalar_function(const FunctionCall& call, const EvalContext& context) {
  const ArgumentValues values(call.args, context);
  const std::span<const Value> arguments = values.all();
  const ScalarFunction* function = call.function != nullptr ? call.function : find_scalar_function(call.name);
  if (function == nullptr)
    throw SqlError(SqlError::Unsupported, fmt::format("scalar function: {}", call.name.view()));

  check_arity(*function, arguments.size());
  if (gives_null(function->null_rule, arguments)) return Value();
  if (const auto* plain = std::get_if<Plain>(&function->function))
    return (*plain)(arguments, context.statement);
  if (const auto* choice = std::get_if<Choice>(&function->function))
    return (*choice)(arguments, argument_collation(call.args, context.scope));
  return std::get<Cancellable>(function->function)(arguments, context.statement.cancel);
}

}  // namespace vorlane
