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

// Reads a regular file that must have exactly this size.
std::string read_whole_file(const std::string& path, size_t size);

// Whether the system failed to read a file that is there, and may be the right one.
bool is_left_unread(const StorageError& error);

}  // namespace vorlane
