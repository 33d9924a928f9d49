#pragma once

#include <span>

#include "base/cancel.h"
#include "json/value.h"
#include "sql/json/path_operand.h"
#include "sql/value/value.h"

namespace vorlane {

// What a new value does where a path ends.
enum class JsonEdit : uint8_t {
  Replace,       // takes the place of what is there, if anything
  Set,           // the same, or is added where nothing is
  InsertBefore,  // is added: an element before the one that is there, a member whose key must be new
  InsertAfter,
};

// Changes nothing when the path leads to no array or object that could hold its last step.
void json_set_at_path(JsonValue& document, std::span<const PathStep> path, JsonValue value, JsonEdit edit);

// The functions JSON_SET, JSON_INSERT and JSON_STRIP_NULLS, with a result of type JSON or JSONB. The last one
// removes every object member that is null; elements of arrays stay.
Value eval_json_set(std::span<const Value> arguments, ValueTag type, const CancelFlag* cancel);
Value eval_json_insert(std::span<const Value> arguments, ValueTag type, const CancelFlag* cancel);
Value eval_json_strip_nulls(std::span<const Value> arguments, ValueTag type, const CancelFlag* cancel);

}  // namespace vorlane
