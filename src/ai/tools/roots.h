#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "io/file.h"

namespace vorlane {

// The folders to which one tool is confined. It never changes. Paths that it gives and takes are canonical:
// absolute, and without links, "." and "..". Its refusals are ToolErrors in the tool's name.
class Roots {
 public:
  // `tool` is a constant. Each of the allowed paths must exist.
  Roots(std::string_view tool, const std::vector<std::string>& allowed);

  const std::vector<std::string>& paths() const noexcept { return paths_; }

  // What a model is told of them.
  std::string description() const;

  // Where the path of a model leads, which is absolute or relative to one of the roots. For reading the file
  // must exist, for writing its folder.
  std::string resolve_readable_path(std::string_view path) const;
  std::string resolve_writable_path(std::string_view path) const;

  // Opens what one of these has found, with the flags of open(2), without waiting for a pipe. If somebody has
  // put a link on the way meanwhile, it leads to nothing outside. The system's failures are StorageErrors.
  File open_inside(const std::string& path, int flags) const;

 private:
  bool contain(std::string_view path) const;

  template <class Resolve>
  std::string first_inside(std::string_view path, std::string_view candidate, Resolve resolve) const;

  std::string_view tool_;
  std::vector<std::string> paths_;
};

// The canonical form of a path that a program has given to a tool. `what` names it in the ToolError.
std::string resolve_given_path(std::string_view tool, std::string_view what, const std::string& path);

// As in `st_mode`, of a link itself and not of what it leads to. 0 where the system does not say.
mode_t file_type(const std::string& path);

// A path that leads to an open file, whatever has become of its names.
std::string path_through(const File& file);

}  // namespace vorlane
