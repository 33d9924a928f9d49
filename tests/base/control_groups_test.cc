#include "base/control_groups.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "support/temporary_folder.h"

namespace vorlane {
namespace {

TEST(ControlGroups, TellWhatTheyLeaveToAProcess) {
  const TemporaryFolder folder;
  const auto add = [&](const char* path, const char* limit) {
    const std::filesystem::path file = folder / path;
    std::filesystem::create_directories(file.parent_path());
    write_file(file, limit);
  };
  add("machine/a.slice/memory.max", "max\n");
  add("machine/a.slice/cpu.max", "max 100000\n");
  add("machine/a.slice/notes.service/memory.max", "300\n");
  add("machine/a.slice/notes.service/cpu.max", "150000 100000\n");
  add("machine/b.slice/memory.max", "200\n");
  add("machine/b.slice/cpu.max", "100000 100000\n");
  add("machine/b.slice/notes.service/memory.max", "300\n");
  add("machine/b.slice/notes.service/cpu.max", "400000 100000\n");
  add("container/memory.max", "100\n");
  add("container/cpu.max", "25000 100000\n");
  add("first version/memory/memory.limit_in_bytes", "9223372036854771712\n");
  add("first version/memory/a.slice/memory.limit_in_bytes", "400\n");
  add("first version/cpu/a.slice/cpu.cfs_quota_us", "-1\n");
  add("first version/cpu/a.slice/cpu.cfs_period_us", "100000\n");
  add("first version/cpu/b.slice/cpu.cfs_quota_us", "300000\n");
  add("first version/cpu/b.slice/cpu.cfs_period_us", "100000\n");
  add("container of the first version/memory/memory.limit_in_bytes", "500\n");

  const struct {
    const char* root;
    const char* list;
    uint64_t memory;
    size_t cores;
  } cases[] = {
      {"machine", "0::/\n", UINT64_MAX, SIZE_MAX},
      {"machine", "0::/a.slice\n", UINT64_MAX, SIZE_MAX},
      {"machine", "0::/a.slice/notes.service\n", 300, 2},
      {"machine", "0::/b.slice/notes.service\n", 200, 1},
      {"machine", "", UINT64_MAX, SIZE_MAX},
      {"container", "0::/\n", 100, 1},
      {"container", "0::/docker/7f3a\n", 100, 1},  // the path is that outside
      {"first version", "5:cpu:/a.slice\n4:memory:/\n0::/a.slice\n", 9223372036854771712U, SIZE_MAX},
      {"first version", "4:memory:/a.slice/notes.service\n1:name=systemd:/\n0::/\n", 400, SIZE_MAX},
      {"first version", "4:cpu,memory,hugetlb:/a.slice\n", 400, SIZE_MAX},
      {"first version", "5:cpu,cpuacct:/b.slice/notes.service\n", UINT64_MAX, 3},
      {"container of the first version", "4:memory:/docker/7f3a\n", 500, SIZE_MAX},
  };
  for (const auto& [root, list, memory, cores] : cases) {
    const ControlGroups groups{folder / root, list};
    EXPECT_EQ(groups.memory(), memory) << root << ": " << list;
    EXPECT_EQ(groups.cores(), cores) << root << ": " << list;
  }
}

}  // namespace
}  // namespace vorlane
