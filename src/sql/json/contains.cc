#include "sql/json/contains.h"

#include <algorithm>

#include "sql/json/jsonb_lookup.h"

namespace vorlane {
namespace {

class DocumentTest {
 public:
  explicit DocumentTest(const CancelFlag* cancel) : ticker_(cancel) {}

  bool contains(const JsonValue& a, const JsonValue& b) {
    if (a.kind() == JsonValue::Array) {
      if (b.kind() == JsonValue::Array)
        return std::all_of(b.array().begin(), b.array().end(),
                           [&](const JsonValue& element) { return some_contains(a.array(), element); });
      return b.kind() != JsonValue::Object && some_contains(a.array(), b);
    }
    if (a.kind() == JsonValue::Object && b.kind() == JsonValue::Object)
      return std::all_of(b.object().begin(), b.object().end(), [&](const JsonMember& member) {
        const JsonValue* value = a.find(member.key);
        return value != nullptr && contains_kin(*value, member.value);
      });
    return a == b;
  }

 private:
  // A document contains one of its own kind only; elements and members are compared by this.
  bool contains_kin(const JsonValue& a, const JsonValue& b) {
    ticker_.tick();
    return a.kind() == b.kind() && contains(a, b);
  }

  bool some_contains(const JsonArray& elements, const JsonValue& b) {
    return std::any_of(elements.begin(), elements.end(),
                       [&](const JsonValue& element) { return contains_kin(element, b); });
  }

  CancelTicker ticker_;
};

// The same test on nodes.
class NodeTest {
 public:
  explicit NodeTest(const CancelFlag* cancel) : ticker_(cancel) {}

  // `depth` counts the arrays and objects around the nodes.
  bool contains(const JsonbNode& a, const JsonbNode& b, int depth) {
    if (a.type < JsonbType::Array) return a.bytes == b.bytes;
    check_jsonb_depth(depth);
    if (a.type == JsonbType::Object) return b.type == JsonbType::Object && contains_members(a, b, depth + 1);
    if (b.type == JsonbType::Array) return contains_elements(a, b, depth + 1);
    return b.type != JsonbType::Object && some_contains(a, b, depth + 1);
  }

 private:
  // Both sides are in the order of their keys, so each search goes on where the last one ended.
  bool contains_members(const JsonbNode& a, const JsonbNode& b, int depth) {
    JsonbCursor members(a.payload);
    for (JsonbCursor wanted(b.payload); !wanted.done();) {
      const JsonbNode key = wanted.next();
      const JsonbNode value = wanted.next();
      const auto found = find_jsonb_member(members, key.payload, ticker_);
      if (!found || !contains_kin(*found, value, depth)) return false;
    }
    return true;
  }

  bool contains_elements(const JsonbNode& a, const JsonbNode& b, int depth) {
    for (JsonbCursor wanted(b.payload); !wanted.done();)
      if (!some_contains(a, wanted.next(), depth)) return false;
    return true;
  }

  bool some_contains(const JsonbNode& array, const JsonbNode& b, int depth) {
    for (JsonbCursor elements(array.payload); !elements.done();)
      if (contains_kin(elements.next(), b, depth)) return true;
    return false;
  }

  bool contains_kin(const JsonbNode& a, const JsonbNode& b, int depth) {
    ticker_.tick();
    return a.type == b.type && contains(a, b, depth);
  }

  CancelTicker ticker_;
};

}  // namespace

bool json_contains_tree(const JsonValue& a, const JsonValue& b, const CancelFlag* cancel) {
  return DocumentTest(cancel).contains(a, b);
}

bool jsonb_contains(std::string_view a, std::string_view b, const CancelFlag* cancel) {
  return NodeTest(cancel).contains(read_jsonb_node(a), read_jsonb_node(b), 0);
}

}  // namespace vorlane
