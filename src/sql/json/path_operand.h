#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <variant>
#include <vector>

#include "base/cancel.h"
#include "json/value.h"
#include "sql/json/document.h"
#include "sql/value/value.h"

namespace vorlane {

// What stands for * in brackets. No walk matches it.
struct PathWildcard {
  bool operator==(const PathWildcard&) const = default;
};

// One step into a document: a key, a position in an array (negative ones count from its end), or the
// wildcard.
using PathStep = std::variant<Text, int64_t, PathWildcard>;
using JsonPath = std::vector<PathStep>;

// The path that an operand gives: an integer, a text ("{a,0}", "$.a[0]" or one key), or a JSON array of
// steps.
JsonPath read_path_operand(const Value& operand, const CancelFlag* cancel = nullptr);

// The path of a text such as $.a[0]['b'].
JsonPath parse_simple_json_path(std::string_view text, const CancelFlag* cancel = nullptr);

// The part that a path leads to, or none. A key that is a number is also a position in an array.
std::optional<JsonPart> walk_json_path(JsonPart part, std::span<const PathStep> path,
                                       const CancelFlag* cancel = nullptr);

// The same for a part that shall change, null for none; here a key is never a position.
JsonValue* walk_json_path_parent(JsonValue& document, std::span<const PathStep> path);

// The keys that an operand gives: a text is one key, a JSON array one for each of its strings.
std::vector<Text> read_key_list_operand(const Value& operand, const CancelFlag* cancel = nullptr);

// The text of a path in the path language, from a TEXT or JSON value.
const Text& read_path_text(const Value& operand);

// Where the element lies that an index names, counting from the end when it is negative.
std::optional<size_t> find_array_position(const JsonArray& elements, int64_t index) noexcept;

}  // namespace vorlane
