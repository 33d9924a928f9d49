#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "base/ascii.h"
#include "python/binding/ref.h"

namespace vorlane {

// One of the words that an option takes, in lower case.
template <class T>
struct Choice {
  std::string_view name;
  T value;
};

// Finds a name in any case. `known` is what the ValueError names.
template <class T, size_t count>
T choose(std::string_view name, const Choice<T> (&choices)[count], const std::string& option,
         const char* known) {
  const std::string lowered = ascii_lower(name);
  const auto* found = std::ranges::find(choices, std::string_view(lowered), &Choice<T>::name);
  if (found == std::end(choices))
    raise(PyExc_ValueError, "unknown " + option + " '" + lowered + "' (" + known + ")");
  return found->value;
}

}  // namespace vorlane
