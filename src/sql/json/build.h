#pragma once

#include <span>

#include "base/cancel.h"
#include "sql/value/value.h"

namespace vorlane {

// The functions that make documents of SQL values, with a result of type JSON or JSONB.

// TO_JSON and ROW_TO_JSON: one value as a document.
Value eval_to_json(std::span<const Value> arguments, ValueTag type, const CancelFlag* cancel);

// JSON_BUILD_ARRAY: the arguments as elements.
Value eval_json_build_array(std::span<const Value> arguments, ValueTag type, const CancelFlag* cancel);

// JSON_BUILD_OBJECT: the arguments as keys and values in turn. A NULL key drops its pair.
Value eval_json_build_object(std::span<const Value> arguments, ValueTag type, const CancelFlag* cancel);

// JSON_OBJECT: the members from one JSON array of keys and values in turn, or from a list of keys and a list
// of texts. The result is JSON.
Value eval_json_object(std::span<const Value> arguments, const CancelFlag* cancel);

}  // namespace vorlane
