#include <algorithm>
#include <array>

#include "base/ascii.h"
#include "base/utf8.h"
#include "sql_json_path/datetime/parse.h"
#include "sql_json_path/datetime/template.h"
#include "sql_json_path/number_methods.h"
#include "sql_json_path/numeric.h"

namespace vorlane {
namespace {

using Fault = JsonPathEvalError;

const char* type_name(const PathItem& item) {
  static constexpr std::array kJsonTypes = {"null", "boolean", "number", "string", "array", "object"};
  static constexpr std::array kDatetimeTypes = {"date", "time without time zone", "time with time zone",
                                                "timestamp without time zone", "timestamp with time zone"};
  if (item.json() != nullptr) return kJsonTypes[item.json()->kind()];
  return kDatetimeTypes[static_cast<size_t>(item.datetime().kind)];
}

bool give_size(const MethodCall& call) {
  if (call.item.is(JsonValue::Array)) return call.give(call.item.json()->array().size());
  return call.context.is_lax() ? call.give(1) : call.fail(Fault::SizeNeedsArray);
}

// One object for each member, with a number that tells this object from all others.
bool give_keyvalue(const MethodCall& call) {
  if (!call.item.is(JsonValue::Object)) return call.fail(Fault::KeyValueNeedsObject);
  PathEvaluation& shared = call.context.shared;
  const auto [id, is_new] = call.item.ids(shared.ids).try_emplace(call.item.json(), shared.last_id + 1);
  if (is_new) ++shared.last_id;
  const int64_t number = id->second;
  for (const JsonMember& member : call.item.json()->object()) {
    call.context.poll();  // before a copy of any size
    const size_t size = sizeof(MadeValue) + 3 * sizeof(JsonMember) + size_of_copy(member.value);
    JsonObject pair;
    pair.set("id", number);
    pair.set("key", member.key);
    pair.set("value", member.value);
    call.out.push_back(PathItem::make_document(std::move(pair), size));
  }
  return true;
}

bool give_string(const MethodCall& call) {
  if (call.item.json() == nullptr) return call.give(call.item.datetime().to_string());
  switch (call.item.json()->kind()) {
    case JsonValue::String:
      return call.give_item();
    case JsonValue::Number:
      return call.give(canonical_number_text(call.item.json()->number()));
    case JsonValue::Bool:
      return call.give(call.item.json()->boolean() ? "true" : "false");
    default:
      return call.fail(Fault::StringMethodNeedsScalar);
  }
}

// Words for true and false, which may be cut short.
std::optional<bool> read_boolean_word(std::string_view text) {
  const auto begins = [&](std::string_view word, size_t least) {
    return text.size() >= least && text.size() <= word.size() &&
           equals_ignore_case(text, word.substr(0, text.size()));
  };
  if (begins("true", 1) || begins("yes", 1) || begins("on", 2) || text == "1") return true;
  if (begins("false", 1) || begins("no", 1) || begins("off", 2) || text == "0") return false;
  return std::nullopt;
}

bool give_boolean(const MethodCall& call) {
  if (call.item.is(JsonValue::Bool)) return call.give_item();
  if (call.item.is(JsonValue::String)) {
    const Text& text = call.item.json()->string();
    const auto value = read_boolean_word(text);
    return value ? call.give(*value) : call.fail_argument(text, "boolean");
  }
  if (!call.item.is(JsonValue::Number)) return call.fail(Fault::BooleanMethodNeedsScalar);
  const std::string text = canonical_number_text(call.item.json()->number());
  const auto value = parse_integer_literal(text);
  const bool fits = value && fits_32_bits(value->value);
  return fits ? call.give(value->value != 0) : call.fail_argument(text, "boolean");
}

bool give_datetime(const MethodCall& call, const JsonPathDatetime& value) {
  call.out.push_back(PathItem::make(value));
  return true;
}

bool give_parsed_datetime(const MethodCall& call) {
  if (!call.item.is(JsonValue::String)) return call.fail(Fault::DatetimeNeedsString);
  const std::string_view text = call.item.json()->string();
  if (call.method.format) {
    const auto value = parse_datetime_template(text, *call.method.format);
    return value ? give_datetime(call, *value) : call.context.fail(value.failure());
  }
  const auto value = parse_datetime_auto(text);
  if (value) return give_datetime(call, *value);
  return call.fail(Fault::DatetimeFormatNotRecognized, '"' + std::string(trim_white_space(text)) + '"');
}

// A string as a date or time of one kind.
bool give_datetime_of_kind(const MethodCall& call, DatetimeKind kind) {
  const Text name = call.method.name();
  if (!call.item.is(JsonValue::String)) return call.fail(Fault::MethodNeedsString, name);
  const auto precision = call.method.precision;
  if (precision && !fits_32_bits(*precision)) return call.fail(Fault::TimePrecisionNotInteger, name);

  const Text& text = call.item.json()->string();
  const auto written = parse_datetime_auto(text);
  if (!written) return call.fail(Fault::MethodFormatNotRecognized, name, text);
  const auto value = convert_datetime(*written, kind, call.context.shared.session);
  if (!value) return call.context.fail(value.failure());
  if (!*value) return call.fail(Fault::MethodFormatNotRecognized, name, text);
  if (!precision) return give_datetime(call, **value);
  const auto rounded = round_datetime(**value, std::clamp<int64_t>(*precision, 0, 6));
  return rounded ? give_datetime(call, *rounded)
                 : call.fail(Fault::InvalidDatetimeInput, (*value)->to_string());
}

bool apply_method(const MethodCall& call) {
  switch (call.method.kind) {
    case ItemMethod::Type:
      return call.give(type_name(call.item));
    case ItemMethod::Size:
      return give_size(call);
    case ItemMethod::KeyValue:
      return give_keyvalue(call);
    case ItemMethod::String:
      return give_string(call);
    case ItemMethod::Boolean:
      return give_boolean(call);
    case ItemMethod::Datetime:
      return give_parsed_datetime(call);
    case ItemMethod::Date:
      return give_datetime_of_kind(call, DatetimeKind::Date);
    case ItemMethod::Time:
      return give_datetime_of_kind(call, DatetimeKind::Time);
    case ItemMethod::TimeTz:
      return give_datetime_of_kind(call, DatetimeKind::TimeTz);
    case ItemMethod::Timestamp:
      return give_datetime_of_kind(call, DatetimeKind::Timestamp);
    case ItemMethod::TimestampTz:
      return give_datetime_of_kind(call, DatetimeKind::TimestampTz);
    default:
      return apply_number_method(call);
  }
}

}  // namespace

bool eval_item_method(const PathEvalContext& context, const PathItem& item, const ItemMethod& method,
                      PathSequence& out) {
  const bool takes_arrays = method.kind == ItemMethod::Type || method.kind == ItemMethod::Size;
  if (takes_arrays || !context.is_lax() || !item.is(JsonValue::Array))
    return apply_method({context, item, method, out});
  const JsonArray& elements = item.json()->array();
  return std::all_of(elements.begin(), elements.end(), [&](const JsonValue& element) {
    context.tick();
    return eval_item_method(context, item.part(element), method, out);
  });
}

}  // namespace vorlane
