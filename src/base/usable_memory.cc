#include "base/usable_memory.h"

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>

#include "base/control_groups.h"

namespace vorlane {

uint64_t usable_memory() {
  auto usable = static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES) * sysconf(_SC_PAGESIZE));
  for (const auto resource : {RLIMIT_AS, RLIMIT_DATA}) {
    rlimit limit{RLIM_INFINITY, RLIM_INFINITY};
    getrlimit(resource, &limit);
    usable = std::min(usable, uint64_t{limit.rlim_cur});
  }
  return std::min(usable, ControlGroups::of_this_process().memory());
}

}  // namespace vorlane
