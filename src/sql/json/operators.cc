#include "sql/json/operators.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <iterator>

#include "sql/fts/constructors.h"
#include "sql/fts/match.h"
#include "sql/json/contains.h"
#include "sql/json/convert.h"
#include "sql/json/document.h"
#include "sql/json/keys.h"
#include "sql/json/path_functions.h"
#include "sql/json/path_operand.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// The element or member that the right side of -> names; none for a name of another type.
std::optional<JsonPart> find_named(const JsonDocument& document, const Value& name,
                                   const CancelFlag* cancel) {
  if (name.tag() == ValueTag::Integer) return document.top().element(name.as_integer(), cancel);
  if (name.tag() == ValueTag::Text) return document.top().member(name.as_text(), cancel);
  return std::nullopt;
}

Value get(const Value& operand, const Value& name, const CancelFlag* cancel) {
  const JsonDocument document(operand, cancel);
  const auto found = find_named(document, name, cancel);
  return found ? found->to_value(operand.tag(), cancel) : Value();
}

Value get_text(const Value& operand, const Value& name, const CancelFlag* cancel) {
  const JsonDocument document(operand, cancel);
  const auto found = find_named(document, name, cancel);
  return found ? found->to_text(cancel) : Value();
}

Value get_path(const Value& operand, const Value& path, const CancelFlag* cancel) {
  const JsonDocument document(operand, cancel);
  const auto found = walk_json_path(document.top(), read_path_operand(path, cancel), cancel);
  return found ? found->to_value(operand.tag(), cancel) : Value();
}

Value get_path_text(const Value& operand, const Value& path, const CancelFlag* cancel) {
  const JsonDocument document(operand, cancel);
  const auto found = walk_json_path(document.top(), read_path_operand(path, cancel), cancel);
  return found ? found->to_text(cancel) : Value();
}

// JSON keeps a number as it was written, so beside a JSONB it becomes JSONB too, where it can.
Value contains(const Value& a, const Value& b, const CancelFlag* cancel) {
  if (a.tag() == ValueTag::Jsonb || b.tag() == ValueTag::Jsonb) {
    const auto left = try_as_jsonb(a, cancel), right = try_as_jsonb(b, cancel);
    if (left && right) return Value::boolean(jsonb_contains(left->as_bytes(), right->as_bytes(), cancel));
  }
  const JsonValue container = parse_json_operand(a, cancel);
  return Value::boolean(json_contains_tree(container, parse_json_operand(b, cancel), cancel));
}

void remove_element(JsonArray& elements, int64_t index) {
  if (const auto position = find_array_position(elements, index))
    elements.erase(elements.begin() + *position);
}

void remove_at_path(JsonValue& document, const JsonPath& path) {
  if (path.empty()) return;
  JsonValue* parent = walk_json_path_parent(document, std::span(path).first(path.size() - 1));
  if (parent == nullptr) return;
  const auto* key = std::get_if<Text>(&path.back());
  const auto* index = std::get_if<int64_t>(&path.back());
  if (parent->kind() == JsonValue::Object && key != nullptr) parent->object().erase(*key);
  if (parent->kind() == JsonValue::Array && index != nullptr) remove_element(parent->array(), *index);
}

Value delete_path(const Value& operand, const Value& path, const CancelFlag* cancel) {
  JsonValue document = parse_json_operand(operand, cancel);
  remove_at_path(document, read_path_operand(path, cancel));
  return json_to_value(document, operand.tag(), cancel);
}

// One document as the elements of an array: its own when it is one.
JsonArray to_elements(JsonValue document) {
  if (document.kind() == JsonValue::Array) return std::move(document.array());
  JsonArray elements;
  elements.push_back(std::move(document));
  return elements;
}

template <class Item>
std::vector<Item> join(std::vector<Item> left, std::vector<Item> right) {
  left.insert(left.end(), std::make_move_iterator(right.begin()), std::make_move_iterator(right.end()));
  return left;
}

JsonValue concat(JsonValue left, JsonValue right) {
  if (left.kind() == JsonValue::Object && right.kind() == JsonValue::Object)
    return JsonObject(
        join(std::move(left.object()).take_members(), std::move(right.object()).take_members()));
  return join(to_elements(std::move(left)), to_elements(std::move(right)));
}

Value match(const Value& left, const Value& right, const CancelFlag* cancel) {
  const auto is = [&](ValueTag a, ValueTag b) { return left.tag() == a && right.tag() == b; };
  const auto matches_text = [&](const Value& query) {
    return Value::boolean(tsquery_matches(
        make_searched_tsvector(TsConfig::English, left.as_text(), query, cancel), query, cancel));
  };
  const auto query = [&] { return eval_plainto_tsquery(TsConfig::English, right.as_text(), cancel); };
  const auto matches = [&](const Value& a, const Value& b) {
    return Value::boolean(tsquery_matches(a, b, cancel));
  };
  if (is(ValueTag::TsVector, ValueTag::TsQuery)) return matches(left, right);
  if (is(ValueTag::TsQuery, ValueTag::TsVector)) return matches(right, left);
  if (is(ValueTag::TsVector, ValueTag::Text)) return matches(left, query());
  if (is(ValueTag::Text, ValueTag::TsQuery)) return matches_text(right);
  if (is(ValueTag::Text, ValueTag::Text)) return matches_text(query());
  throw SqlError(SqlError::TypeMismatch, "JSONB @@ text, tsvector @@ tsquery",
                 fmt::format("{} @@ {}", left.data_type().to_string(), right.data_type().to_string()));
}

}  // namespace

Value eval_json_minus(const Value& operand, const Value& removed, const CancelFlag* cancel) {
  JsonValue document = parse_json_operand(operand, cancel);
  if (document.kind() == JsonValue::Object && removed.tag() == ValueTag::Text)
    document.object().erase(removed.as_text());
  if (document.kind() == JsonValue::Array && removed.tag() == ValueTag::Integer)
    remove_element(document.array(), removed.as_integer());
  if (document.kind() == JsonValue::Array && removed.tag() == ValueTag::Text)
    std::erase_if(document.array(), [&](const JsonValue& element) {
      return element.kind() == JsonValue::String && element.string() == removed.as_text();
    });
  return json_to_value(document, operand.tag(), cancel);
}

Value eval_json_concat(const Value& left, const Value& right, const CancelFlag* cancel) {
  JsonValue first = parse_json_operand(left, cancel);
  JsonValue second = parse_json_operand(right, cancel);
  const bool binary = left.tag() == ValueTag::Jsonb || right.tag() == ValueTag::Jsonb;
  return json_to_value(concat(std::move(first), std::move(second)), binary ? ValueTag::Jsonb : ValueTag::Json,
                       cancel);
}

Value eval_json_op(const Value& left, BinOp op, const Value& right, const StatementContext& context) {
  const CancelFlag* cancel = context.cancel;
  const auto apply = [&](PathFunction& function) {
    const std::array arguments = {left, right};
    return function(arguments, context);
  };
  poll_cancel(cancel);
  switch (op) {
    case BinOp::JsonGet:
      return get(left, right, cancel);
    case BinOp::JsonGetText:
      return get_text(left, right, cancel);
    case BinOp::JsonPath:
      return get_path(left, right, cancel);
    case BinOp::JsonPathText:
      return get_path_text(left, right, cancel);
    case BinOp::JsonContains:
      return contains(left, right, cancel);
    case BinOp::JsonContainedBy:
      return contains(right, left, cancel);
    case BinOp::JsonHasKey:
      return eval_json_has_key(left, right, cancel);
    case BinOp::JsonHasAnyKey:
      return eval_json_has_any_key(left, right, cancel);
    case BinOp::JsonHasAllKeys:
      return eval_json_has_all_keys(left, right, cancel);
    case BinOp::JsonDeletePath:
      return delete_path(left, right, cancel);
    case BinOp::JsonPathExists:
      return apply(eval_jsonb_path_exists);
    case BinOp::JsonPathMatch:
      return holds_json(left) && right.tag() == ValueTag::Text ? apply(eval_json_path_match)
                                                               : match(left, right, cancel);
    case BinOp::JsonPathExistsTz:
      return apply(eval_jsonb_path_exists_tz);
    case BinOp::JsonPathMatchTz:
      return apply(eval_jsonb_path_match_tz);
    default:
      throw SqlError(SqlError::Unsupported, fmt::format("operator {}", operator_sql(op)));
  }
}

}  // namespace vorlane
