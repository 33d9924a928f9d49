#pragma once

#include <cstdint>

namespace vorlane {

// The bytes of the machine's memory, or what `ulimit` and the control groups of a container or a service
// leave of it.
uint64_t usable_memory();

}  // namespace vorlane
