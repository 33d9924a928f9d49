#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/cancel.h"
#include "sql/json/jsonb_node.h"

namespace vorlane {

// Reads the key of the next member; its value follows.
inline std::string_view next_jsonb_key(JsonbCursor& members) {
  const JsonbNode key = members.next();
  if (key.type != JsonbType::String) refuse_bytes("JSONB object key not string");
  return key.payload;
}

// Goes to the next member with this key, and past it. Gives its value, or none when no more member has the
// key.
inline std::optional<JsonbNode> find_jsonb_member(JsonbCursor& members, std::string_view key,
                                                  CancelTicker& ticker) {
  while (!members.done()) {
    ticker.tick();
    const std::string_view candidate = next_jsonb_key(members);
    const JsonbNode value = members.next();
    if (candidate == key) return value;
  }
  return std::nullopt;
}

// The value of an object's member; none when there is none or the node is no object.
std::optional<JsonbNode> jsonb_object_field(const JsonbNode& node, std::string_view key,
                                            const CancelFlag* cancel);

// The element of an array, a negative index counting from its end; none when there is none or the node is no
// array.
std::optional<JsonbNode> jsonb_array_element(const JsonbNode& node, int64_t index, const CancelFlag* cancel);

// How many nodes lie one after another in a payload: an array's elements, or an object's keys and values.
int64_t count_jsonb_nodes(std::string_view payload, const CancelFlag* cancel);

}  // namespace vorlane
