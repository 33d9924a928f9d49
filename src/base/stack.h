#pragma once

namespace vorlane {

// Whether the calling thread has little stack left. Recursion whose depth the input decides asks on entry and
// fails with a "recursion limit exceeded" of its own kind.
bool stack_is_low() noexcept;

// Calls `destroy(object)`, for destructors that recurse and cannot fail. Where the stack is low, the calls
// that this one leads to follow it instead of running inside it.
void destroy_within_stack(void* object, void (*destroy)(void*) noexcept) noexcept;

}  // namespace vorlane
