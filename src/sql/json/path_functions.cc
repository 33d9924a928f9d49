#include "sql/json/path_functions.h"

#include <fmt/format.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "base/lru_map.h"
#include "sql/json/convert.h"
#include "sql/json/document.h"
#include "sql/json/path_operand.h"
#include "sql/value/sql_error.h"
#include "sql/value/type_mismatch.h"
#include "sql_json_path/eval.h"
#include "sql_json_path/parser.h"

namespace vorlane {
namespace {

using PathPtr = std::shared_ptr<const CompiledJsonPath>;

// The tree of a path. Each thread keeps the last ones, since a statement asks for the same path row after
// row; a long one is rare, and its tree large.
PathPtr compile_json_path(std::string_view text, const CancelFlag* cancel) {
  constexpr size_t kKept = 16;
  constexpr size_t kLongestKept = 1024;
  thread_local LruMap<PathPtr> kept(kKept);
  if (const PathPtr* known = kept.find(text)) return *known;
  auto path = parse_json_path(text, cancel);
  if (!path) throw invalid_value(fmt::format("invalid JSON path: {}", path.failure().to_string()));
  auto compiled = std::make_shared<const CompiledJsonPath>(*std::move(path));
  return text.size() <= kLongestKept ? kept.put(text, std::move(compiled)) : compiled;
}

std::optional<JsonValue> read_path_vars(const Value& value, const CancelFlag* cancel) {
  if (value.is_null()) return std::nullopt;
  JsonValue vars = parse_json_operand(value, cancel);
  if (vars.kind() != JsonValue::Object) throw invalid_value("jsonpath vars argument must be a JSONB object");
  return vars;
}

bool read_silent_flag(const Value& value) {
  if (value.is_null()) return false;
  if (value.tag() != ValueTag::Boolean) throw type_mismatch("BOOLEAN", value);
  return value.as_boolean();
}

enum class ZoneUse : bool { Refused, Allowed };

// One call of a path function. It owns what the items of the result refer to.
class PathCall {
 public:
  using Items = std::vector<PathItem>;

  PathCall(const char* name, std::span<const Value> arguments, const StatementContext& context,
           ZoneUse zone_use = ZoneUse::Refused)
      : name_(name),
        cancel_(context.cancel),
        session_{context.zone, context.date, zone_use == ZoneUse::Allowed} {
    poll_cancel(cancel_);
    if (arguments.size() > 4) fail("expected 2..=4 arguments");
    document_ = parse_json_operand(arguments[0], cancel_);
    path_text_ = read_path_text(arguments[1]);
    if (arguments.size() > 2) vars_ = read_path_vars(arguments[2], cancel_);
    if (arguments.size() > 3) silent_ = read_silent_flag(arguments[3]);
  }

  // Both give nothing when silent mode hides an error.
  std::optional<Items> all_items() { return run(false); }
  std::optional<Items> first_item() { return run(true); }  // others may follow it

  const JsonValue& document() const noexcept { return document_; }
  bool silent() const noexcept { return silent_; }
  const CancelFlag* cancel() const noexcept { return cancel_; }

  [[noreturn]] void fail(const char* reason) const {
    throw invalid_value(fmt::format("{}: {}", name_, reason));
  }

 private:
  std::optional<Items> run(bool first_only) {
    poll_cancel(cancel_);
    path_ = compile_json_path(path_text_, cancel_);
    auto items = jsonpath_eval({*path_, document_, vars_ ? &*vars_ : nullptr, session_, first_only, cancel_});
    poll_cancel(cancel_);
    if (items) return *std::move(items);
    if (silent_ && !items.failure().is_always_reported()) return std::nullopt;
    throw invalid_value(fmt::format("JSON path eval: {}", items.failure().message()));
  }

  const char* name_;
  const CancelFlag* cancel_;
  PathSession session_;
  JsonValue document_;
  Text path_text_;
  std::optional<JsonValue> vars_;
  bool silent_ = false;
  PathPtr path_;  // once it runs
};

Value to_jsonb(const PathItem& item, const PathCall& call) {
  return json_to_value(*item.json(), ValueTag::Jsonb, call.cancel());
}

Value to_jsonb_array(const PathCall::Items& items, const PathCall& call) {
  PathMemory memory(call.document(), call.cancel());  // a path can give the whole document again and again
  JsonArray elements;
  elements.reserve(items.size());
  for (const PathItem& item : items) {
    memory.take(size_of_copy(*item.json()));
    elements.push_back(*item.json());
  }
  return json_to_value(elements, ValueTag::Jsonb, call.cancel());
}

Value exists(PathCall call) {
  const auto items = call.first_item();
  return items ? Value::boolean(!items->empty()) : Value();
}

Value match(PathCall call) {
  const auto items = call.all_items();
  if (items && items->size() == 1 && items->front().is(JsonValue::Bool))
    return Value::boolean(items->front().json()->boolean());
  if (call.silent()) return Value();
  call.fail(items->size() == 1 ? "result is not a boolean" : "expected exactly one boolean result");
}

Value query_array(PathCall call) {
  const auto items = call.all_items();
  return to_jsonb_array(items.value_or(PathCall::Items()), call);
}

Value query_first(PathCall call) {
  const auto items = call.first_item();
  return items && !items->empty() ? to_jsonb(items->front(), call) : Value();
}

}  // namespace

Value eval_jsonb_path_exists(std::span<const Value> arguments, const StatementContext& context) {
  return exists({"jsonb_path_exists", arguments, context});
}
Value eval_jsonb_path_exists_tz(std::span<const Value> arguments, const StatementContext& context) {
  return exists({"jsonb_path_exists_tz", arguments, context, ZoneUse::Allowed});
}

Value eval_jsonb_path_match(std::span<const Value> arguments, const StatementContext& context) {
  return match({"jsonb_path_match", arguments, context});
}
Value eval_jsonb_path_match_tz(std::span<const Value> arguments, const StatementContext& context) {
  return match({"jsonb_path_match_tz", arguments, context, ZoneUse::Allowed});
}

Value eval_jsonb_path_query_array(std::span<const Value> arguments, const StatementContext& context) {
  return query_array({"jsonb_path_query_array", arguments, context});
}
Value eval_jsonb_path_query_array_tz(std::span<const Value> arguments, const StatementContext& context) {
  return query_array({"jsonb_path_query_array_tz", arguments, context, ZoneUse::Allowed});
}

Value eval_jsonb_path_query_first(std::span<const Value> arguments, const StatementContext& context) {
  return query_first({"jsonb_path_query_first", arguments, context});
}
Value eval_jsonb_path_query_first_tz(std::span<const Value> arguments, const StatementContext& context) {
  return query_first({"jsonb_path_query_first_tz", arguments, context, ZoneUse::Allowed});
}

Value eval_json_query(std::span<const Value> arguments, const StatementContext& context) {
  PathCall call("json_query", arguments, context);
  const auto items = call.all_items();
  if (items->empty()) return Value();
  return items->size() == 1 ? to_jsonb(items->front(), call) : to_jsonb_array(*items, call);
}

Value eval_json_value(std::span<const Value> arguments, const StatementContext& context) {
  PathCall call("json_value", arguments, context);
  const auto items = call.first_item();
  return items->empty() ? Value() : JsonPart(*items->front().json()).to_text(call.cancel());
}

Value eval_json_exists(std::span<const Value> arguments, const StatementContext& context) {
  return exists({"json_exists", arguments, context});
}

Value eval_json_path_match(std::span<const Value> arguments, const StatementContext& context) {
  PathCall call("@@", arguments, context);
  const auto items = call.all_items();
  return Value::boolean(std::any_of(items->begin(), items->end(), [](const PathItem& item) {
    return item.is(JsonValue::Bool) && item.json()->boolean();
  }));
}

}  // namespace vorlane
