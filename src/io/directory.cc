#include "io/directory.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <memory>

#include "io/durable_file.h"

namespace vorlane {
namespace {

void check(int result, const std::string& path) {
  if (result != 0) throw path_error(path, errno);
}

}  // namespace

std::string directory_of(const std::string& path) {
  const std::string directory = std::filesystem::path(path).parent_path();
  return directory.empty() ? "." : directory;
}

std::string absolute_path(const std::string& path) {
  std::error_code error;
  const std::string absolute = std::filesystem::absolute(system_path(path), error);
  if (error) throw path_error(path, error.value());
  return absolute;
}

std::string resolve_path(const std::string& path) {
  std::error_code error;
  const std::string resolved = std::filesystem::weakly_canonical(absolute_path(path), error);
  if (error) throw path_error(path, error.value());
  return resolved;
}

std::vector<std::string> names_in(const std::string& directory) {
  const std::unique_ptr<DIR, int (*)(DIR*)> stream(opendir(system_path(directory)), closedir);
  if (stream == nullptr) throw path_error(directory, errno);
  std::vector<std::string> names;
  for (;;) {
    errno = 0;
    const dirent* entry = readdir(stream.get());
    if (entry == nullptr) break;
    const std::string name = entry->d_name;
    if (name != "." && name != "..") names.push_back(name);
  }
  check(errno, directory);
  return names;
}

void make_directory(const std::string& path, const FileRights& rights) {
  check(mkdir(system_path(path), 0700), path);
  const mode_t search = (rights.permissions & 0444) >> 2;  // for whoever may read
  File::open(path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW)
      .adopt({rights.permissions | search, rights.owner, rights.group});
}

void remove_directory(const std::string& path) { check(rmdir(system_path(path)), path); }

void move_file(const std::string& from, const std::string& to) {
  open_regular_file(from, Access::None);
  check(std::rename(from.c_str(), system_path(to)), to);
}

void remove_file(const std::string& path) {
  if (find_regular_file(path, Access::None)) check(unlink(path.c_str()), path);
}

}  // namespace vorlane
