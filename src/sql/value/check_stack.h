#pragma once

#include "base/stack.h"

namespace vorlane {

// Fails with `Plan` and "recursion limit exceeded".
[[noreturn]] void throw_stack_exhausted();

// What a recursion over a tree or a nested value calls on entry. `any_child` and the boxes of trees do it
// for those who go through them.
inline void check_stack() {
  if (stack_is_low()) [[unlikely]]
    throw_stack_exhausted();
}

}  // namespace vorlane
