#pragma once

namespace vorlane {

// Whether the calling thread has little stack left. Recursion whose depth the input decides asks on entry and
// fails with a "recursion limit exceeded" of its own kind.
bool stack_is_low() noexcept;

}  // namespace vorlane
