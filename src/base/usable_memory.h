#pragma once

#include <cstdint>
#include <istream>
#include <string>

namespace vorlane {

// The bytes of the machine's memory, or what `ulimit` and the control groups of a container or a service
// leave of it.
uint64_t usable_memory();

// The least limit that binds a process: that of its control group, or of one around it. `groups` is what
// /proc/self/cgroup says, and `root` the folder in which the system shows the groups.
uint64_t limit_of_groups(const std::string& root, std::istream& groups);

}  // namespace vorlane
