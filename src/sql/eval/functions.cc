#include "sql/eval/functions.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <variant>
#include <vector>

#include "base/error.h"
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
#include "sql/tree/functions.h"

namespace vorlane {
namespace {

// Which NULL arguments make the result NULL before the function is called.
enum class NullRule : uint8_t { None, First, FirstTwo, Any };

using Plain = Value (*)(std::span<const Value> arguments, const StatementContext& context);
using Choice = Value (*)(std::span<const Value> arguments, Collation collation);  // among the arguments
using Cancellable = Value (*)(std::span<const Value> arguments, const CancelFlag* cancel);
// A function that evaluates its arguments itself, as far as it needs them.
using Unevaluated = Value (*)(const FunctionCall& call, const EvalContext& context);

}  // namespace

struct ScalarFunction {
  std::string_view name;
  NullRule null_rule;
  std::variant<Plain, Choice, Cancellable, Unevaluated> function;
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

// `ts_rank(to_tsvector(text), query)` makes only those words of the text that the query could mean.
template <Cancellable kRank>
Value rank(const FunctionCall& call, const EvalContext& context) {
  const CancelFlag* cancel = context.statement.cancel;
  const auto* document = call.args.size() == 2 ? call.args.front().as<FunctionExpr>() : nullptr;
  if (document == nullptr || document->call->name != "TO_TSVECTOR")
    return kRank(ArgumentValues(call.args, context).all(), cancel);
  const ArgumentValues text(document->call->args, context);
  const Value query = eval_expr(call.args.back(), context);
  return kRank(std::array{eval_searched_tsvector(text.all(), query, cancel), query}, cancel);
}

// The code of each scalar function in sql/tree/functions.cc, in the order of the names.
constexpr ScalarFunction kFunctions[] = {
    {"ABS", NullRule::Any, sql_abs},
    {"AGE", NullRule::Any, sql_age},
    {"AT_TIMEZONE", NullRule::Any, sql_at_timezone},
    {"CEIL", NullRule::Any, sql_ceil},
    {"CEILING", NullRule::Any, sql_ceil},
    {"CLOCK_TIMESTAMP", NullRule::None, sql_clock_timestamp},
    {"CONCAT", NullRule::None, sql_concat},
    {"CURRENT_DATE", NullRule::None, sql_current_date},
    {"CURRENT_TIME", NullRule::None, sql_current_time},
    {"CURRENT_TIMESTAMP", NullRule::None, sql_current_timestamp},
    {"DATE", NullRule::Any, sql_date},
    {"DATEPART", NullRule::Any, sql_extract},
    {"DATETIME", NullRule::Any, sql_datetime},
    {"DATE_BIN", NullRule::Any, sql_date_bin},
    {"DATE_PART", NullRule::Any, sql_extract},
    {"DATE_TRUNC", NullRule::FirstTwo, sql_date_trunc},
    {"EXTRACT", NullRule::Any, sql_extract},
    {"FLOOR", NullRule::Any, sql_floor},
    {"GREATEST", NullRule::None, sql_greatest},
    {"HEX", NullRule::Any, sql_hex},
    {"INSTR", NullRule::Any, sql_instr},
    {"ISFINITE", NullRule::Any, sql_isfinite},
    {"JSONB_ARRAY_LENGTH", NullRule::First, eval_json_array_length},
    {"JSONB_BUILD_ARRAY", NullRule::None, as_jsonb<eval_json_build_array>},
    {"JSONB_BUILD_OBJECT", NullRule::None, as_jsonb<eval_json_build_object>},
    {"JSONB_EXTRACT_PATH", NullRule::First, as_jsonb<eval_json_extract_path>},
    {"JSONB_EXTRACT_PATH_TEXT", NullRule::First, eval_json_extract_path_text},
    {"JSONB_HAS_ALL_KEYS", NullRule::FirstTwo, test_keys<eval_json_has_all_keys>},
    {"JSONB_HAS_ANY_KEY", NullRule::FirstTwo, test_keys<eval_json_has_any_key>},
    {"JSONB_HAS_KEY", NullRule::FirstTwo, test_keys<eval_json_has_key>},
    {"JSONB_INSERT", NullRule::First, as_jsonb<eval_json_insert>},
    {"JSONB_OBJECT_LENGTH", NullRule::First, eval_json_object_length},
    {"JSONB_PATH_EXISTS", NullRule::FirstTwo, eval_jsonb_path_exists},
    {"JSONB_PATH_EXISTS_TZ", NullRule::FirstTwo, eval_jsonb_path_exists_tz},
    {"JSONB_PATH_MATCH", NullRule::FirstTwo, eval_jsonb_path_match},
    {"JSONB_PATH_MATCH_TZ", NullRule::FirstTwo, eval_jsonb_path_match_tz},
    {"JSONB_PATH_QUERY_ARRAY", NullRule::FirstTwo, eval_jsonb_path_query_array},
    {"JSONB_PATH_QUERY_ARRAY_TZ", NullRule::FirstTwo, eval_jsonb_path_query_array_tz},
    {"JSONB_PATH_QUERY_FIRST", NullRule::FirstTwo, eval_jsonb_path_query_first},
    {"JSONB_PATH_QUERY_FIRST_TZ", NullRule::FirstTwo, eval_jsonb_path_query_first_tz},
    {"JSONB_PATH_QUERY_TZ", NullRule::FirstTwo, eval_jsonb_path_query_first_tz},
    {"JSONB_PRETTY", NullRule::First, eval_json_pretty},
    {"JSONB_SET", NullRule::First, as_jsonb<eval_json_set>},
    {"JSONB_STRIP_NULLS", NullRule::First, as_jsonb<eval_json_strip_nulls>},
    {"JSONB_TYPEOF", NullRule::First, eval_json_typeof},
    {"JSON_ARRAY_LENGTH", NullRule::First, eval_json_array_length},
    {"JSON_BUILD_ARRAY", NullRule::None, as_json<eval_json_build_array>},
    {"JSON_BUILD_OBJECT", NullRule::None, as_json<eval_json_build_object>},
    {"JSON_EXISTS", NullRule::FirstTwo, eval_json_exists},
    {"JSON_EXTRACT", NullRule::FirstTwo, eval_json_extract},
    {"JSON_EXTRACT_PATH", NullRule::First, as_json<eval_json_extract_path>},
    {"JSON_EXTRACT_PATH_TEXT", NullRule::First, eval_json_extract_path_text},
    {"JSON_HAS_ALL_KEYS", NullRule::FirstTwo, test_keys<eval_json_has_all_keys>},
    {"JSON_HAS_ANY_KEY", NullRule::FirstTwo, test_keys<eval_json_has_any_key>},
    {"JSON_HAS_KEY", NullRule::FirstTwo, test_keys<eval_json_has_key>},
    {"JSON_INSERT", NullRule::First, as_json<eval_json_insert>},
    {"JSON_OBJECT", NullRule::None, eval_json_object},
    {"JSON_OBJECT_LENGTH", NullRule::First, eval_json_object_length},
    {"JSON_PRETTY", NullRule::First, eval_json_pretty},
    {"JSON_QUERY", NullRule::FirstTwo, eval_json_query},
    {"JSON_SET", NullRule::First, as_json<eval_json_set>},
    {"JSON_STRIP_NULLS", NullRule::First, as_json<eval_json_strip_nulls>},
    {"JSON_TYPEOF", NullRule::First, eval_json_typeof},
    {"JSON_VALID", NullRule::First, eval_json_valid},
    {"JSON_VALUE", NullRule::FirstTwo, eval_json_value},
    {"JULIANDAY", NullRule::Any, sql_julianday},
    {"JUSTIFY_DAYS", NullRule::Any, sql_justify_days},
    {"JUSTIFY_HOURS", NullRule::Any, sql_justify_hours},
    {"JUSTIFY_INTERVAL", NullRule::Any, sql_justify_interval},
    {"LEAST", NullRule::None, sql_least},
    {"LENGTH", NullRule::Any, sql_length},
    {"LOCALTIME", NullRule::None, sql_localtime},
    {"LOCALTIMESTAMP", NullRule::None, sql_localtimestamp},
    {"LOWER", NullRule::Any, sql_lower},
    {"LTRIM", NullRule::Any, sql_ltrim},
    {"MAKE_DATE", NullRule::Any, sql_make_date},
    {"MAKE_INTERVAL", NullRule::None, sql_make_interval},
    {"MAKE_TIME", NullRule::Any, sql_make_time},
    {"MAKE_TIMESTAMP", NullRule::Any, sql_make_timestamp},
    {"MAX", NullRule::Any, sql_max},
    {"MIN", NullRule::Any, sql_min},
    {"NOW", NullRule::None, sql_now},
    {"NUMNODE", NullRule::None, eval_numnode},
    {"PHRASETO_TSQUERY", NullRule::None, construct<FtsConstructor::PhraseToTsQuery>},
    {"PLAINTO_TSQUERY", NullRule::None, construct<FtsConstructor::PlainToTsQuery>},
    {"RANDOM", NullRule::None, sql_random},
    {"REPLACE", NullRule::FirstTwo, sql_replace},
    {"ROUND", NullRule::Any, sql_round},
    {"ROW_TO_JSON", NullRule::None, as_json<eval_to_json>},
    {"ROW_TO_JSONB", NullRule::None, as_jsonb<eval_to_json>},
    {"RTRIM", NullRule::Any, sql_rtrim},
    {"SETWEIGHT", NullRule::None, eval_setweight},
    {"SIGN", NullRule::Any, sql_sign},
    {"SQRT", NullRule::Any, sql_sqrt},
    {"STATEMENT_TIMESTAMP", NullRule::None, sql_statement_timestamp},
    {"STRFTIME", NullRule::Any, sql_strftime},
    {"STRIP", NullRule::None, eval_strip},
    {"SUBSTR", NullRule::Any, sql_substr},
    {"SUBSTRING", NullRule::Any, sql_substr},
    {"TIME", NullRule::Any, sql_time},
    {"TIMEDIFF", NullRule::Any, sql_timediff},
    {"TO_JSON", NullRule::First, as_json<eval_to_json>},
    {"TO_JSONB", NullRule::First, as_jsonb<eval_to_json>},
    {"TO_TSQUERY", NullRule::None, construct<FtsConstructor::ToTsQuery>},
    {"TO_TSVECTOR", NullRule::None, construct<FtsConstructor::ToTsVector>},
    {"TRANSACTION_TIMESTAMP", NullRule::None, sql_now},
    {"TRIM", NullRule::Any, sql_trim},
    {"TS_HEADLINE", NullRule::None, eval_ts_headline},
    {"TS_LEXIZE", NullRule::None, eval_ts_lexize},
    {"TS_RANK", NullRule::None, rank<eval_ts_rank>},
    {"TS_RANK_CD", NullRule::None, rank<eval_ts_rank_cd>},
    {"TYPEOF", NullRule::None, sql_typeof},
    {"UNIXEPOCH", NullRule::Any, sql_unixepoch},
    {"UPPER", NullRule::Any, sql_upper},
    {"WEBSEARCH_TO_TSQUERY", NullRule::None, construct<FtsConstructor::WebSearchToTsQuery>},
};
static_assert(std::ranges::is_sorted(kFunctions, {}, &ScalarFunction::name));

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

const ScalarFunction* find_scalar_function(const FunctionCall& call) {
  if (call.function != nullptr) return call.function;
  const std::string_view name = call.name;
  if (!has_function(name, FunctionKind::Scalar, call.args.size())) return nullptr;
  const auto* const found = std::ranges::lower_bound(kFunctions, name, {}, &ScalarFunction::name);
  VORLANE_CHECK(found != std::end(kFunctions) && found->name == name, "a scalar function has no code");
  return found;
}

bool evaluates_its_arguments(const ScalarFunction& function) noexcept {
  return std::holds_alternative<Unevaluated>(function.function);
}

Value call_scalar_function(const FunctionCall& call, const EvalContext& context) {
  const ScalarFunction* function = find_scalar_function(call);
  const auto* unevaluated = function != nullptr ? std::get_if<Unevaluated>(&function->function) : nullptr;
  if (unevaluated != nullptr) return (*unevaluated)(call, context);
  const ArgumentValues values(call.args, context);
  if (function == nullptr) refuse_scalar_call(call.name, values.all().size());
  return call_with_values(*function, call, values.all(), context);
}

Value call_with_values(const ScalarFunction& function, const FunctionCall& call,
                       std::span<const Value> arguments, const EvalContext& context) {
  if (gives_null(function.null_rule, arguments)) return Value();
  if (const auto* plain = std::get_if<Plain>(&function.function))
    return (*plain)(arguments, context.statement);
  if (const auto* choice = std::get_if<Choice>(&function.function))
    return (*choice)(arguments, argument_collation(call.args, context.scope));
  return std::get<Cancellable>(function.function)(arguments, context.statement.cancel);
}

}  // namespace vorlane
