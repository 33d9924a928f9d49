#include "core/database_files.h"

#include <fcntl.h>
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <filesystem>

#include "base/byte_order.h"
#include "base/storage_error.h"
#include "base/utf8.h"
#include "core/atom_store.h"
#include "core/audit/log.h"
#include "core/region_store.h"
#include "crypto/key_file.h"
#include "io/directory.h"
#include "io/durable_file.h"

namespace vorlane {
namespace {

void check_no_leftover(const char* label, const std::string& path) {
  if (!path_exists(path)) return;
  throw StorageError::io(
      fmt::format("{} already exists at {}, but its database does not. It belongs to a database that was "
                  "deleted without it; move it aside to create a new one here.",
                  label, to_utf8_lossy(path)));
}

// Whoever is creating a database has the lock of its key file until the database has its name.
void check_nobody_creates(const std::string& key_path) {
  try {
    if (std::optional<File> keys = find_regular_file(key_path, Access::ReadWrite))
      LockedFile(std::move(*keys));
  } catch (const StorageError& error) {
    if (error.kind() == StorageError::DatabaseLocked) throw;
  }
}

}  // namespace

std::string key_file_path(const std::string& database_path) { return database_path + ".vorlane-keys"; }
std::string unnamed_database_path(const std::string& database_path) { return database_path + ".vorlane-new"; }

DatabaseFile open_database_file(const std::string& path) {
  LockedFile file(File::open(path, O_RDWR));
  std::array<char, FileHeader::kSize> header;
  if (file->read_at(0, header) < header.size())
    throw StorageError::io("the file is too short for a database");
  return {std::move(file), FileHeader::decode({header.data(), header.size()})};
}

bool is_file_of_a_database(const std::string& path) {
  std::error_code absent;
  if (!std::filesystem::is_regular_file(std::filesystem::symlink_status(path, absent))) return false;
  std::array<char, sizeof(uint32_t)> begin = {};
  open_regular_file(path, Access::Read).read_at(0, begin);
  const uint32_t magics[] = {FileHeader::kMagic, KeyFile::kMagic, AuditHeader::kMagic,
                             RegionKeyStore::kKind.magic, AtomKeyStore::kKind.magic};
  return std::ranges::count(magics, load_le<uint32_t>(begin.data())) > 0;
}

bool has_keys(const FileHeader& header, const RootSubkeys& keys) {
  const Digest32 key_check = derive_key_check(keys);
  bool has_others = false;
  for (const CommitSlot& slot : header.slots) {
    if (!slot.checksum_ok()) continue;
    if (slot.key_check == key_check) return true;
    has_others = true;
  }
  return !has_others;
}

LockedFile create_database_file(const std::string& path, mode_t permissions, CreatedFiles& created) {
  File file = File::open(path, O_RDWR | O_CREAT | O_EXCL, permissions);
  created.add(path);
  return LockedFile(std::move(file));
}

void check_no_leftovers(const std::string& database_path, const std::string& key_path) {
  const auto check_is_free = [&] {
    if (path_exists(database_path)) throw StorageError(StorageError::Io, IoError::from_errno(EEXIST));
  };
  check_is_free();
  try {
    check_nobody_creates(key_path);
    check_no_leftover("key file", key_path);
    check_no_leftover("region key store", RegionKeyStore::path_beside(key_path));
    check_no_leftover("atom key store", AtomKeyStore::path_beside(key_path));
    check_no_audit_leftovers(database_path);
  } catch (const StorageError&) {
    check_is_free();  // what was found may belong to a database that has just been created
    throw;
  }
}

void check_no_audit_leftovers(const std::string& database_path) {
  const std::string audit_path = audit_log_path(database_path);
  check_no_leftover("audit log", audit_path);
  check_no_leftover("audit rotation journal", rotation_work_dir_path(audit_path));
  check_no_leftover("audit upgrade image", audit_upgrade_image_path(audit_path));
  check_no_retained_generations(audit_path);
}

std::string read_whole_file(const std::string& path, size_t size) {
  const File file = open_regular_file(path, Access::Read);
  if (const uint64_t found = file.size(); found != size)
    throw StorageError::io(
        fmt::format("{} has incorrect size: expected {} bytes, found {}", to_utf8_lossy(path), size, found));
  std::string bytes(size + 1, '\0');
  if (file.read_at(0, bytes) != size)
    throw StorageError::io(fmt::format("{} changed size while it was being read", to_utf8_lossy(path)));
  bytes.pop_back();
  return bytes;
}

CreatedFiles::~CreatedFiles() {
  for (auto path = paths_.rbegin(); path != paths_.rend(); ++path) {
    try {
      remove_file(*path);
      sync_directory(*path);
    } catch (const StorageError&) {  // the failure that led here is the one to report
    }
  }
}

}  // namespace vorlane
