#include "ai/tools/roots.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <optional>

#include "ai/tools/tool.h"
#include "base/quote.h"
#include "base/storage_error.h"
#include "base/utf8.h"

namespace vorlane {
namespace {

constexpr std::string_view kOutside = "path outside allowed roots";

std::string canonical_path(const std::string& path) {
  char resolved[PATH_MAX];
  if (realpath(system_path(path), resolved) == nullptr) throw StorageError::last_io_error();
  return resolved;
}

std::optional<std::string> find_canonical_path(const std::string& path) {
  try {
    return canonical_path(path);
  } catch (const StorageError&) {
    return std::nullopt;
  }
}

// Where an open file lies now. The system says it in one step, so that nobody can change the answer halfway.
std::string place_of(const File& file) {
  char place[PATH_MAX];
  const ssize_t length = readlink(path_through(file).c_str(), place, sizeof place);
  if (length < 0) throw StorageError::last_io_error();
  return std::string(place, static_cast<size_t>(length));
}

std::string join(std::string_view folder, std::string_view name) {
  return std::string(folder).append(folder.ends_with('/') ? "" : "/").append(name);
}

// An absolute path in two parts. The name of "/" is empty.
struct PathParts {
  explicit PathParts(const std::string& path)
      : folder(path.substr(0, path.rfind('/') + 1)), name(path.substr(folder.size())) {}

  std::string folder;
  std::string name;
};

// Without "." and without the empty names between two slashes.
std::vector<std::string_view> components(std::string_view path) {
  std::vector<std::string_view> names;
  for (size_t begin = 0, end; begin < path.size(); begin = end + 1) {
    end = std::min(path.find('/', begin), path.size());
    const std::string_view name = path.substr(begin, end - begin);
    if (!name.empty() && name != ".") names.push_back(name);
  }
  return names;
}

void check_names_a_file(std::string_view tool, std::string_view path) {
  if (std::ranges::all_of(components(path), [](std::string_view name) { return name == ".."; }))
    throw ToolError::bad_arguments(tool, "path must name a file (it was empty or only '.'/'..')");
}

// The file that writing to a path would change or create.
std::optional<std::string> find_write_target(const std::string& path) {
  const PathParts parts(path);
  const std::optional<std::string> folder = find_canonical_path(parts.folder + ".");
  if (!folder) return std::nullopt;
  const std::string target = join(*folder, parts.name);
  return S_ISLNK(file_type(target)) ? find_canonical_path(target) : target;
}

}  // namespace

Roots::Roots(std::string_view tool, const std::vector<std::string>& allowed) : tool_(tool) {
  for (const std::string& path : allowed) paths_.push_back(resolve_given_path(tool, "allowed root", path));
}

std::string Roots::description() const {
  return paths_.empty() ? "an allowed directory" : to_utf8_lossy(paths_.front());
}

bool Roots::contain(std::string_view path) const {
  return std::ranges::any_of(
      paths_, [&](const std::string& root) { return path == root || path.starts_with(join(root, "")); });
}

// Tries `candidate` below each root, or alone when it is absolute. Errors speak of `path`.
template <class Resolve>
std::string Roots::first_inside(std::string_view path, std::string_view candidate, Resolve resolve) const {
  std::vector<std::string> candidates;
  if (candidate.starts_with('/'))
    candidates.emplace_back(candidate);
  else
    for (const std::string& root : paths_) candidates.push_back(join(root, candidate));

  bool some_outside = false;
  for (const std::string& absolute : candidates) {
    const std::optional<std::string> resolved = resolve(absolute);
    if (resolved && contain(*resolved)) return *resolved;
    some_outside |= resolved.has_value();
  }
  if (some_outside) throw ToolError::failed(tool_, kOutside);
  throw ToolError::failed(tool_, std::string(path) +
                                     " did not resolve inside an allowed root; give an absolute path or one "
                                     "relative to " +
                                     debug_quote_list(paths_));
}

std::string Roots::resolve_readable_path(std::string_view path) const {
  check_names_a_file(tool_, path);
  return first_inside(path, path, find_canonical_path);
}

std::string Roots::resolve_writable_path(std::string_view path) const {
  check_names_a_file(tool_, path);
  const std::string_view name = components(path).back();
  if (name == "..") throw ToolError::bad_arguments(tool_, "path must end in a normal file name");
  return first_inside(path, std::string_view(path.begin(), name.end()), find_write_target);
}

// The folder is opened first and then asked where it lies, and the last name is not followed.
File Roots::open_inside(const std::string& path, int flags) const {
  const PathParts parts(path);
  const File folder = File::open(parts.folder, O_PATH | O_DIRECTORY);
  if (!contain(join(place_of(folder), parts.name))) throw ToolError::failed(tool_, kOutside);
  return File::open(join(path_through(folder), parts.name), flags | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY);
}

std::string resolve_given_path(std::string_view tool, std::string_view what, const std::string& path) {
  try {
    return canonical_path(path);
  } catch (const StorageError& error) {
    throw ToolError::failed(tool, std::string(what) + " " + to_utf8_lossy(path) +
                                      " is not resolvable: " + error.io_error().message());
  }
}

mode_t file_type(const std::string& path) {
  struct stat status;
  if (path.find('\0') != std::string::npos || lstat(path.c_str(), &status) != 0) return 0;
  return status.st_mode & S_IFMT;
}

std::string path_through(const File& file) { return "/proc/self/fd/" + std::to_string(file.descriptor()); }

}  // namespace vorlane
