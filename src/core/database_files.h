#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "crypto/subkeys.h"
#include "io/locked_file.h"
#include "txn/commit/file_header.h"

namespace vorlane {

// The file of a database and those that lie beside it.

std::string key_file_path(const std::string& database_path);

// A new database has a temporary name for this path until it is whole.
std::string unnamed_database_path(const std::string& database_path);

// An existing database file. The lock that keeps everybody else out lasts as long as it is open.
struct DatabaseFile {
  LockedFile file;
  FileHeader header;
};
DatabaseFile open_database_file(const std::string& path);

// Whether a regular file lies there that begins like a database or like one of those beside it.
bool is_file_of_a_database(const std::string& path);

// Whether the database was written under these keys. True, too, when its header is too damaged to tell.
bool has_keys(const FileHeader& header, const RootSubkeys& keys);

// Throws when a new database cannot have these paths: there is one, or somebody is creating one, or one was
// deleted without the files that belonged to it, which the new one must neither use nor overwrite.
void check_no_leftovers(const std::string& database_path, const std::string& key_path);
void check_no_audit_leftovers(const std::string& database_path);

// Reads a regular file that must have exactly this size.
std::string read_whole_file(const std::string& path, size_t size);

// The files that an operation has created. They go again with it, the last one first, unless it is completed.
class CreatedFiles {
 public:
  CreatedFiles() = default;
  CreatedFiles(const CreatedFiles&) = delete;
  CreatedFiles& operator=(const CreatedFiles&) = delete;
  ~CreatedFiles();

  void add(std::string path) { paths_.push_back(std::move(path)); }
  void keep() noexcept { paths_.clear(); }

 private:
  std::vector<std::string> paths_;
};

// Creates the file of a new database, or of a copy, and locks it.
LockedFile create_database_file(const std::string& path, mode_t permissions, CreatedFiles& created);

}  // namespace vorlane
