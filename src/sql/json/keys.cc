#include "sql/json/keys.h"

#include <algorithm>

#include "base/sort.h"
#include "sql/json/convert.h"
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

// How many of the keys name a member. With both sides in the order of the keys, one pass finds them all.
size_t count_members(const JsonbNode& node, std::vector<Text> keys, const CancelFlag* cancel) {
  if (node.type != JsonbType::Object) return 0;
  stable_sort(keys, [](const Text& a, const Text& b) { return a.view() < b.view(); }, cancel);
  CancelTicker ticker(cancel);
  size_t found = 0;
  auto key = keys.begin();
  for (JsonbCursor members(node.payload); !members.done() && key != keys.end(); members.next()) {
    ticker.tick();
    const std::string_view name = next_jsonb_key(members);
    for (; key != keys.end() && key->view() <= name; ++key) found += key->view() == name;
  }
  return found;
}

struct KeyCount {
  size_t wanted;
  size_t found;
};

KeyCount count_keys(const Value& document, const Value& keys, const CancelFlag* cancel) {
  if (document.tag() == ValueTag::Jsonb) {
    std::vector<Text> wanted = read_key_list_operand(keys, cancel);
    return {wanted.size(), count_members(read_jsonb_node(document.as_bytes()), std::move(wanted), cancel)};
  }
  const JsonValue tree = parse_json_operand(document, cancel);
  const std::vector<Text> wanted = read_key_list_operand(keys, cancel);
  const size_t found =
      std::ranges::count_if(wanted, [&](const Text& key) { return tree.find(key) != nullptr; });
  return {wanted.size(), found};
}

}  // namespace

Value eval_json_has_key(const Value& document, const Value& key, const CancelFlag* cancel) {
  if (key.tag() != ValueTag::Text) throw type_mismatch("TEXT key", key);
  if (document.tag() == ValueTag::Jsonb)
    return Value::boolean(node_has_key(read_jsonb_node(document.as_bytes()), key.as_text(), cancel));
  return Value::boolean(document_has_key(parse_json_operand(document, cancel), key.as_text()));
}

Value eval_json_has_any_key(const Value& document, const Value& keys, const CancelFlag* cancel) {
  return Value::boolean(count_keys(document, keys, cancel).found > 0);
}

Value eval_json_has_all_keys(const Value& document, const Value& keys, const CancelFlag* cancel) {
  const auto [wanted, found] = count_keys(document, keys, cancel);
  return Value::boolean(found == wanted);
}

}  // namespace vorlane
