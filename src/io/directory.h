#pragma once

#include <string>
#include <vector>

#include "io/file.h"

namespace vorlane {

// What directories hold. Failures are thrown as StorageError of kind Io. A crash may take back what these
// functions changed until `sync_directory` has returned.

// The directory that holds `path`.
std::string directory_of(const std::string& path);

// What the path means now, whatever the working directory will be.
std::string absolute_path(const std::string& path);

// The same without symbolic links. It need not exist.
std::string resolve_path(const std::string& path);

// The names in a directory, in no order.
std::vector<std::string> names_in(const std::string& directory);

// Whoever has those rights to a file has them to the directory, as File::create() says. Until then it is for
// its creator alone.
void make_directory(const std::string& path, const FileRights& rights);

// The directory must be empty.
void remove_directory(const std::string& path);

// Moves a regular file, over one that may lie at the other place.
void move_file(const std::string& from, const std::string& to);

// Removes a regular file, if there is one.
void remove_file(const std::string& path);

}  // namespace vorlane
