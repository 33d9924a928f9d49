#pragma once

#include <optional>
#include <string_view>

#include "sql/value/value.h"

namespace vorlane {

class CancelFlag;

// CAST: fails with `InvalidValue` where the value has no such form.
Value eval_cast(Value value, DataType target, const CancelFlag* cancel = nullptr);

// The conversion that comparisons, stored columns and joins make on their own. Nothing: there is none.
std::optional<Value> coerce_to(Value value, DataType target);

// The stricter one of STRICT tables: nothing where anything would be lost.
std::optional<Value> coerce_lossless(const Value& value, DataType target);

// For a value that is about to be stored; fails with `TypeMismatch`.
Value coerce_for_column(Value value, DataType type, std::string_view column, bool strict);

// The form "[1, 2.5, 3]" with or without brackets. Fails with `InvalidValue`.
Value parse_vector_literal(std::string_view text, uint16_t dimension);

}  // namespace vorlane
