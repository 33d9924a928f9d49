#include "io/directory.h"

#include <dirent.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <memory>

#include "io/durable_file.h"

namespace vorlane {
namespace {

constexpr mode_t kNewDirectoryMode = 0777;

void check(int result) {
  if (result != 0) throw StorageError::last_io_error();
}

}  // namespace

std::string directory_of(const std::string& path) {
  const std::string directory = std::filesystem::path(path).parent_path();
  return directory.empty() ? "." : directory;
}

std::vector<std::string> names_in(const std::string& directory) {
  const std::unique_ptr<DIR, int (*)(DIR*)> stream(opendir(system_path(directory)), closedir);
  if (stream == nullptr) throw StorageError::last_io_error();
  std::vector<std::string> names;
  for (;;) {
    errno = 0;
    const dirent* entry = readdir(stream.get());
    if (entry == nullptr) break;
    const std::string name = entry->d_name;
    if (name != "." && name != "..") names.push_back(name);
  }
  check(errno);
  return names;
}

void make_directory(const std::string& path) { check(mkdir(system_path(path), kNewDirectoryMode)); }

void remove_directory(const std::string& path) { check(rmdir(system_path(path))); }

void move_file(const std::string& from, const std::string& to) {
  open_regular_file(from, Access::Read);
  check(std::rename(from.c_str(), system_path(to)));
}

void remove_file(const std::string& path) {
  if (find_regular_file(path, Access::Read)) check(unlink(path.c_str()));
}

}  // namespace vorlane
