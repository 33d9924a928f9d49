#pragma once

#include "base/cancel.h"
#include "sql/value/value.h"

namespace vorlane {

// Which keys stand at the top of a JSON or JSONB document; deeper ones do not count. They serve the operators
// ?, ?| and ?& and the functions JSONB_HAS_KEY, JSONB_HAS_ANY_KEY and JSONB_HAS_ALL_KEYS.

// Here the strings of an array count as keys, too.
Value eval_json_has_key(const Value& document, const Value& key, const CancelFlag* cancel);

Value eval_json_has_any_key(const Value& document, const Value& keys, const CancelFlag* cancel);
Value eval_json_has_all_keys(const Value& document, const Value& keys, const CancelFlag* cancel);

}  // namespace vorlane
