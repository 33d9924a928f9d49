#pragma once

#include <cstdint>

namespace vorlane {

// From how much work on a faster way is worth while: unless_eager(256, 2) is 256 in every normal build. In
// that of `make eager` it is 2. So twenty rows take the ways of twenty thousand there, and what is wrong in
// these shows to the tests and attacks, which work on small tables. Limits of a format, or of safety, are not
// for this.
constexpr uint64_t unless_eager([[maybe_unused]] uint64_t usual, [[maybe_unused]] uint64_t eager) noexcept {
#ifdef VORLANE_EAGER
  return eager;
#else
  return usual;
#endif
}

}  // namespace vorlane
