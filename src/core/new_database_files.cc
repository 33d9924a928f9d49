#include "core/new_database_files.h"

#include <fmt/format.h>

#include <cerrno>
#include <ranges>
#include <utility>

#include "base/storage_error.h"
#include "base/utf8.h"
#include "core/atom_store.h"
#include "core/audit/log.h"
#include "core/database_files.h"
#include "core/region_store.h"
#include "io/directory.h"
#include "io/durable_file.h"

namespace vorlane {
namespace {

void check_no_leftover(const char* label, const std::string& path) {
  if (!path_exists(path)) return;
  throw StorageError::io(
      fmt::format("{} already exists at {}, but its database does not. It belongs to a database that was "
                  "deleted without it; move it aside to create a new one here.",
                  label, to_utf8_lossy(path)))
      .with_remedy("do not delete it: the database may only have been moved or renamed, and still need it");
}

void check_no_audit_leftovers(const std::string& database_path) {
  const std::string audit_path = audit_log_path(database_path);
  check_no_leftover("audit log", audit_path);
  check_no_leftover("audit rotation journal", rotation_work_dir_path(audit_path));
  check_no_leftover("audit upgrade image", audit_upgrade_image_path(audit_path));
  check_no_retained_generations(audit_path);
}

// Whoever makes a database has the lock of its key file until the database has its name.
void check_nobody_creates(const std::string& key_path) {
  try {
    if (std::optional<File> keys = find_regular_file(key_path, Access::ReadWrite))
      LockedFile(std::move(*keys));
  } catch (const StorageError& error) {
    if (error.kind() == StorageError::DatabaseLocked) throw;
  }
}

// What was killed between the first name and the last left the database without one. Where that has its name,
// the others are in use, under whatever name somebody has given them since.
void remove_abandoned_files(const std::string& unnamed, std::initializer_list<std::string> named_before) {
  if (has_file_without_name(unnamed))
    for (const std::string& path : named_before) remove_abandoned_file(path);
  remove_abandoned_file(unnamed);
}

void check_no_leftovers(const std::string& database_path, const std::string& key_path) {
  const auto check_is_free = [&] {
    if (path_exists(database_path)) throw path_error(database_path, EEXIST);
  };
  check_is_free();
  const std::string region_path = RegionKeyStore::path_beside(key_path),
                    atom_path = AtomKeyStore::path_beside(key_path);
  remove_abandoned_files(unnamed_database_path(database_path), {atom_path, region_path, key_path});
  try {
    check_nobody_creates(key_path);
    check_no_leftover("key file", key_path);
    check_no_leftover("region key store", region_path);
    check_no_leftover("atom key store", atom_path);
    check_no_audit_leftovers(database_path);
  } catch (const StorageError&) {
    check_is_free();  // what was found may belong to a database that has just been created
    throw;
  }
}

}  // namespace

NewDatabaseFiles::NewDatabaseFiles(std::string database_path, std::string key_path)
    : database_path_(std::move(database_path)), key_path_(std::move(key_path)) {
  check_no_leftovers(database_path_, key_path_);
}

NewDatabaseFiles::~NewDatabaseFiles() {
  const auto remove = [this](const std::string& path) {
    try {
      remove_file(path);
      if (!is_kept_) sync_directory(path);
    } catch (...) {  // the failure that led here is the one to report
    }
  };
  for (const Entry& entry : std::views::reverse(entries_)) {
    if (entry.has_its_name && !is_kept_) remove(entry.path);
    remove(entry.temporary);
  }
}

LockedFile NewDatabaseFiles::create(const std::string& path, const std::string& temporary_base,
                                    const FileRights& rights) {
  TemporaryFile file = create_temporary_file(temporary_base, rights);
  entries_.push_back({file.path, path});
  return LockedFile(std::move(file.file));
}

File& NewDatabaseFiles::create_beside(const std::string& path, const FileRights& rights) {
  return *locks_.emplace_back(create(path, path, rights)).operator->();
}

LockedFile NewDatabaseFiles::create_database(const FileRights& rights) {
  return create(database_path_, unnamed_database_path(database_path_), rights);
}

void NewDatabaseFiles::give_names() {
  check_no_leftovers(database_path_, key_path_);  // again: it may have taken a while
  try {
    for (Entry& entry : entries_) {
      const bool is_database = entry.path == database_path_;
      (is_database ? rename_temporary_file : link_temporary_file)(entry.temporary, entry.path);
      entry.has_its_name = true;
      sync_directory(entry.path);  // before the next one has its name
    }
  } catch (const StorageError& error) {
    // Somebody was faster by a moment, and may not be done yet.
    if (error.io_error().code == EEXIST) check_no_leftovers(database_path_, key_path_);
    throw;
  }
}

}  // namespace vorlane
