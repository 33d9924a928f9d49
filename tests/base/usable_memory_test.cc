#include "base/usable_memory.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <sstream>

#include "support/temporary_folder.h"

namespace vorlane {
namespace {

TEST(UsableMemory, IsWhatTheControlGroupsOfAProcessAllow) {
  const TemporaryFolder folder;
  const auto add = [&](const char* path, const char* limit) {
    const std::filesystem::path file = folder / path;
    std::filesystem::create_directories(file.parent_path());
    write_file(file, limit);
  };
  add("machine/a.slice/memory.max", "max\n");
  add("machine/a.slice/notes.service/memory.max", "300\n");
  add("machine/b.slice/memory.max", "200\n");
  add("machine/b.slice/notes.service/memory.max", "300\n");
  add("container/memory.max", "100\n");
  add("first version/memory/memory.limit_in_bytes", "9223372036854771712\n");
  add("first version/memory/a.slice/memory.limit_in_bytes", "400\n");
  add("container of the first version/memory/memory.limit_in_bytes", "500\n");

  const struct {
    const char* root;
    const char* groups;
    uint64_t limit;
  } cases[] = {
      {"machine", "0::/\n", UINT64_MAX},
      {"machine", "0::/a.slice\n", UINT64_MAX},
      {"machine", "0::/a.slice/notes.service\n", 300},
      {"machine", "0::/b.slice/notes.service\n", 200},
      {"machine", "", UINT64_MAX},
      {"container", "0::/\n", 100},
      {"container", "0::/docker/7f3a\n", 100},  // the path is that outside
      {"first version", "5:cpu:/a.slice\n4:memory:/\n0::/a.slice\n", 9223372036854771712U},
      {"first version", "4:memory:/a.slice/notes.service\n1:name=systemd:/\n0::/\n", 400},
      {"first version", "4:cpu,memory,hugetlb:/a.slice\n", 400},
      {"container of the first version", "4:memory:/docker/7f3a\n", 500},
  };
  for (const auto& [root, groups, limit] : cases) {
    std::istringstream text(groups);
    EXPECT_EQ(limit_of_groups(folder / root, text), limit) << root << ": " << groups;
  }
}

}  // namespace
}  // namespace vorlane
