#pragma once

#include <unistd.h>

#include <fstream>

namespace vorlane {

inline long resident_megabytes() {
  long all = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> all >> resident;
  return resident * sysconf(_SC_PAGESIZE) >> 20;
}

}  // namespace vorlane
