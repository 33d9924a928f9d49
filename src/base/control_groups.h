#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace vorlane {

// The control groups of a process, in a container as in a service: its own, and those around it. Each may
// limit what it has; without a limit, the answers are the largest numbers.
struct ControlGroups {
  std::string root;  // the folder in which the system shows them
  std::string list;  // what /proc/self/cgroup says

  static ControlGroups of_this_process();

  uint64_t memory() const;  // in bytes
  size_t cores() const;     // whose time it may use, rounded up
};

}  // namespace vorlane
