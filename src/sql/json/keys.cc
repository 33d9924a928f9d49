#include "sql/json/keys.h"

#include <algorithm>

#include "sql/json/convert.h"
#include "sql/json/document.h"
#include "sql/json/jsonb_lookup.h"
#include "sql/json/path_operand.h"
#include "sql/value/type_mismatch.h"

namespace vorlane {
namespace {

bool node_has_key(const JsonbNode& node, std::string_view key, const CancelFlag* cancel) {
  if (node.type == JsonbType::Object) return jsonb_object_field(node, key, cancel).has_value();
  if (node.type != JsonbType::Array) return false;
  CancelTicker ticker(cancel);
  for (JsonbCursor elements(node.payload); !elements.done();) {
    ticker.tick();
    const JsonbNode element = elements.next();
    if (element.type == JsonbType::String && element.payload == key) return true;
  }
  return false;
}

bool document_has_key(const JsonValue& document, const Text& key) {
  if (document.kind() != JsonValue::Array) return document.find(key) != nullptr;
  return std::any_of(document.array().begin(), document.array().end(), [&](const JsonValue& element) {
    return element.kind() == JsonValue::String && element.string() == key;
  });
}

}  // namespace

Value eval_json_has_key(const Value& document, const Value& key, const CancelFlag* cancel) {
  if (key.tag() != ValueTag::Text) throw type_mismatch("TEXT key", key);
  if (document.tag() == ValueTag::Jsonb)
    return Value::boolean(node_has_key(read_jsonb_node(document.as_bytes()), key.as_text(), cancel));
  return Value::boolean(document_has_key(parse_json_operand(document, cancel), key.as_text()));
}

Value eval_json_has_any_key(const Value& operand, const Value& keys, const CancelFlag* cancel) {
  const JsonDocument document(operand, cancel);
  const std::vector<Text> wanted = read_key_list_operand(keys, cancel);
  return Value::boolean(std::any_of(wanted.begin(), wanted.end(), [&](const Text& key) {
    return document.top().member(key, cancel).has_value();
  }));
}

Value eval_json_has_all_keys(const Value& operand, const Value& keys, const CancelFlag* cancel) {
  const JsonDocument document(operand, cancel);
  const std::vector<Text> wanted = read_key_list_operand(keys, cancel);
  return Value::boolean(std::all_of(wanted.begin(), wanted.end(), [&](const Text& key) {
    return document.top().member(key, cancel).has_value();
  }));
}

}  // namespace vorlane
