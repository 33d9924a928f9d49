#pragma once

#include <cstdint>

namespace vorlane {

// The bytes of the machine's memory, or what a container or `ulimit -v` leaves of it.
uint64_t usable_memory();

}  // namespace vorlane
