#pragma once

#include <string>
#include <vector>

#include "io/locked_file.h"

namespace vorlane {

// The files of a database that is being made: a new one, or a copy of another. They get their names when all
// are whole, and the database comes last: the others are of no use without it, but a database beside some of
// its keys would lose memories at its first opening.
//
// A process may be killed between the first name and the last. Then the database still has its temporary name
// alone, the others have theirs as well, and nobody has their locks any more. That tells them from what a
// deleted or renamed database left behind, so whoever makes the next one there removes them.
class NewDatabaseFiles {
 public:
  // Throws when a new database cannot have these paths: there is one, or somebody is creating one, or one was
  // deleted without the files that belonged to it, which the new one must neither use nor overwrite.
  NewDatabaseFiles(std::string database_path, std::string key_path);
  // Removes what was created, unless it is kept.
  ~NewDatabaseFiles();
  NewDatabaseFiles(const NewDatabaseFiles&) = delete;
  NewDatabaseFiles& operator=(const NewDatabaseFiles&) = delete;

  // A file that shall lie beside the database.
  File& create_beside(const std::string& path, const FileRights& rights = File::kForAll);

  // The file of the database itself, after all others.
  LockedFile create_database(const FileRights& rights = File::kForAll);

  // The caller has flushed them all.
  void give_names();
  void keep() noexcept { is_kept_ = true; }

 private:
  struct Entry {
    std::string temporary, path;
    bool has_its_name = false;
  };

  LockedFile create(const std::string& path, const std::string& temporary_base, const FileRights& rights);

  const std::string database_path_, key_path_;
  std::vector<LockedFile> locks_;  // of the files beside the database
  std::vector<Entry> entries_;     // in the order in which they get their names
  bool is_kept_ = false;
};

}  // namespace vorlane
