#include "base/usable_memory.h"

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <memory>

namespace vorlane {
namespace {

// The number in a file of the kernel; no limit when there is no such file or it says "max".
uint64_t limit_in(const char* path) {
  const std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(path, "re"), std::fclose);
  uint64_t limit = 0;
  return file && std::fscanf(file.get(), "%" SCNu64, &limit) == 1 ? limit : UINT64_MAX;
}

}  // namespace

uint64_t usable_memory() {
  rlimit address_space{RLIM_INFINITY, RLIM_INFINITY};
  getrlimit(RLIMIT_AS, &address_space);
  const auto physical = static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES) * sysconf(_SC_PAGESIZE));
  return std::min({physical, uint64_t{address_space.rlim_cur}, limit_in("/sys/fs/cgroup/memory.max"),
                   limit_in("/sys/fs/cgroup/memory/memory.limit_in_bytes")});
}

}  // namespace vorlane
