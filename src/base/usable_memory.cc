#include "base/usable_memory.h"

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <fstream>
#include <memory>

namespace vorlane {
namespace {

// The number in a file of the kernel; no limit when there is no such file or it says "max".
uint64_t limit_in(const std::string& path) {
  const std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(path.c_str(), "re"), std::fclose);
  uint64_t limit = 0;
  return file && std::fscanf(file.get(), "%" SCNu64, &limit) == 1 ? limit : UINT64_MAX;
}

}  // namespace

uint64_t usable_memory() {
  auto usable = static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES) * sysconf(_SC_PAGESIZE));
  for (const auto resource : {RLIMIT_AS, RLIMIT_DATA}) {
    rlimit limit{RLIM_INFINITY, RLIM_INFINITY};
    getrlimit(resource, &limit);
    usable = std::min(usable, uint64_t{limit.rlim_cur});
  }
  std::ifstream groups("/proc/self/cgroup");
  return std::min(usable, limit_of_groups("/sys/fs/cgroup", groups));
}

// A line is "4:memory:/system.slice/notes.service", or begins with "0::" for the second version of control
// groups. A container may see the path that its group has outside, and at the top of `root` the group itself.
uint64_t limit_of_groups(const std::string& root, std::istream& groups) {
  uint64_t least = UINT64_MAX;
  std::string number, controllers, group;
  while (std::getline(groups, number, ':') && std::getline(groups, controllers, ':') &&
         std::getline(groups, group)) {
    const bool is_unified = controllers.empty();
    if (!is_unified && ("," + controllers + ",").find(",memory,") == std::string::npos) continue;
    const std::string top = is_unified ? root : root + "/memory";
    const char* const file = is_unified ? "/memory.max" : "/memory.limit_in_bytes";
    for (; group.size() > 1; group.resize(group.rfind('/')))
      least = std::min(least, limit_in(top + group + file));
    least = std::min(least, limit_in(top + file));
  }
  return least;
}

}  // namespace vorlane
