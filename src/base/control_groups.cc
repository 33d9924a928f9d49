#include "base/control_groups.h"

#include <algorithm>
#include <cstdio>
#include <initializer_list>
#include <iterator>
#include <memory>
#include <sstream>
#include <vector>

namespace vorlane {
namespace {

// Of a file of the kernel; nothing when it is not there.
std::string text_in(const std::string& path) {
  const std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(path.c_str(), "re"), std::fclose);
  std::string text;
  if (file)
    for (int next; (next = std::getc(file.get())) != EOF;) text += static_cast<char>(next);
  return text;
}

// Those with which the files begin. One without a limit says "max", or has a negative number.
std::vector<int64_t> numbers_in(const std::string& folder, std::initializer_list<const char*> files) {
  std::vector<int64_t> numbers;
  for (const char* file : files) {
    std::istringstream text(text_in(folder + file));
    numbers.insert(numbers.end(), std::istream_iterator<int64_t>(text), {});
  }
  return numbers;
}

// Those of the groups that have this controller. A line is "4:memory:/system.slice/notes.service", or begins
// with "0::" for the second version of control groups. A container may see the path that its group has
// outside, and at the top of `root` the group itself.
std::vector<std::string> folders_with(const std::string& controller, const ControlGroups& groups) {
  std::vector<std::string> folders;
  std::istringstream list(groups.list);
  std::string number, controllers, group;
  while (std::getline(list, number, ':') && std::getline(list, controllers, ':') &&
         std::getline(list, group)) {
    const bool is_unified = controllers.empty();
    if (!is_unified && ("," + controllers + ",").find("," + controller + ",") == std::string::npos) continue;
    const std::string top = is_unified ? groups.root : groups.root + "/" + controller;
    for (; group.size() > 1; group.resize(group.rfind('/'))) folders.push_back(top + group);
    folders.push_back(top);
  }
  return folders;
}

}  // namespace

ControlGroups ControlGroups::of_this_process() { return {"/sys/fs/cgroup", text_in("/proc/self/cgroup")}; }

uint64_t ControlGroups::memory() const {
  uint64_t least = UINT64_MAX;
  for (const std::string& folder : folders_with("memory", *this))
    for (const int64_t limit : numbers_in(folder, {"/memory.max", "/memory.limit_in_bytes"}))
      least = std::min(least, static_cast<uint64_t>(limit));
  return least;
}

// A group with 150 ms in each 100 has the numbers 150000 and 100000.
size_t ControlGroups::cores() const {
  size_t least = SIZE_MAX;
  for (const std::string& folder : folders_with("cpu", *this)) {
    const auto share = numbers_in(folder, {"/cpu.max", "/cpu.cfs_quota_us", "/cpu.cfs_period_us"});
    if (share.size() == 2 && share[0] > 0 && share[1] > 0)
      least = std::min(least, static_cast<size_t>((share[0] + share[1] - 1) / share[1]));
  }
  return least;
}

}  // namespace vorlane
