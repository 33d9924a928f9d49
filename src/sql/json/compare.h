#pragma once

#include <compare>
#include <string_view>

namespace vorlane {

// The order of whole JSONB values: null, texts, numbers, false, true, arrays, objects.
// Of two arrays or objects the shorter one comes first, else the first children that differ decide; those of
// an object are its keys and values. 1 and 1.0 are equivalent, though `=` tells them apart.
//
// Damaged bytes have a place in that order, too.
std::weak_ordering compare_jsonb(std::string_view a, std::string_view b) noexcept;

}  // namespace vorlane
