#pragma once

#include <string_view>

#include "base/cancel.h"
#include "json/value.h"

namespace vorlane {

// Whether the first document contains the second one: an object its members, each with a value that contains
// the other's; an array its elements, in any order and any number, and a scalar as well. Numbers are compared
// as they are written, so 1 does not contain 1.0.

bool json_contains_tree(const JsonValue& a, const JsonValue& b, const CancelFlag* cancel = nullptr);

// On whole JSONB values, where they lie. Allocates nothing.
bool jsonb_contains(std::string_view a, std::string_view b, const CancelFlag* cancel = nullptr);

}  // namespace vorlane
