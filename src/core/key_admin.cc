#include "core/key_admin.h"

#include <algorithm>
#include <utility>

#include "base/random.h"
#include "base/storage_error.h"
#include "base/utf8.h"
#include "core/atom_store.h"
#include "core/audit/rotation.h"
#include "core/database.h"
#include "core/database_files.h"
#include "core/region_store.h"
#include "io/directory.h"
#include "io/durable_file.h"
#include "io/file_io.h"

namespace vorlane {
namespace {

Key32 derive_kek(const KeyFile& file, std::string_view passphrase) {
  return derive_kek(file.kdf, passphrase, file.salt);
}

// Gives the audit log beside a closed database its current format.
void upgrade_audit_log(const std::string& database_path, const KeyBackup& backup, const RootSubkeys& keys) {
  const AuditIdentity log{audit_log_path(database_path), backup.file_id, AuditKey(keys.audit_key)};
  try {
    recover_audit_rotation(log.path, log.key);
    recover_audit_upgrade(log.path);
    if (!path_exists(log.path)) return check_no_retained_generations(log.path);
    const uint32_t least_version = (backup.flags & KeyFile::kCurrentAuditLog) != 0 ? 2 : 1;
    AuditLog::open(log, AuditSettings(), least_version)->upgrade();
  } catch (const StorageError& error) {
    throw with_log_remedy(error, log.path);
  }
}

}  // namespace

void check_may_overwrite(const DatabaseCore& database, const std::string& path) {
  const std::string own_files[] = {
      database.path(),
      database.key_path(),
      audit_log_path(database.path()),
      RegionKeyStore::path_beside(database.key_path()),
      AtomKeyStore::path_beside(database.key_path()),
  };
  if (std::ranges::count(own_files, resolve_path(path)) > 0)
    throw StorageError::io(to_utf8_lossy(path) + " belongs to the database itself");
  if (is_file_of_a_database(path)) throw StorageError::io(to_utf8_lossy(path) + " belongs to a database");
}

// Whoever replaces the key file behind the back of the open database gets no further than this.
const KeyFile& DatabaseCore::read_key_file() const {
  if (key_path_.empty()) throw StorageError::io("an in-memory database has no key file");
  try {
    const std::string bytes = read_whole_file(key_path_, KeyFile::kSize);
    KeyFile::decode(bytes);  // says what is wrong with it, if it is no key file
    if (bytes != key_file_.encode()) throw StorageError(StorageError::KeyFileIntegrity);
  } catch (const StorageError& error) {
    if (is_left_unread(error)) throw;
    throw error.with_remedy(
        "put the key file back that lay there when the database was opened; first move aside any other that "
        "lies there now. Without the right one or a copy of it, write the rows to a new database before this "
        "program ends");
  }
  return key_file_;
}

std::optional<IoError> DatabaseCore::write_key_file(const KeyFile& file) {
  std::optional<IoError> unflushed = atomic_write_file(key_path_, file.encode());
  key_file_ = file;
  return unflushed;
}

bool DatabaseCore::verify_passphrase(std::string_view passphrase) {
  fork_guard_.check();
  if (key_path_.empty()) throw StorageError::io("an in-memory database has no key file to verify against");
  std::unique_lock lock(key_file_mutex_);
  const KeyFile file = read_key_file();
  lock.unlock();

  const Key32 kek = derive_kek(file, passphrase);
  try {
    file.unlock(kek);
    return true;
  } catch (const StorageError&) {
    return false;
  }
}

void DatabaseCore::change_passphrase(std::string_view old_passphrase, std::string_view new_passphrase) {
  fork_guard_.check();
  std::unique_lock lock(key_file_mutex_);
  KeyFile file = read_key_file();
  const Key32 root_key = file.unlock(derive_kek(file, old_passphrase));
  const auto salt = random_bytes<sizeof(Salt16)>();
  file.rewrap(root_key, salt, vorlane::derive_kek(file.kdf, new_passphrase, salt));
  const std::optional<IoError> unflushed = write_key_file(file);
  lock.unlock();
  record("passphrase change", AuditEventKind::PassphraseChanged, {}, unflushed);
}

void DatabaseCore::export_key_backup(std::string_view passphrase, std::string_view backup_passphrase,
                                     const std::string& destination) {
  fork_guard_.check();
  std::unique_lock lock(key_file_mutex_);
  const KeyFile file = read_key_file();
  lock.unlock();
  check_may_overwrite(*this, destination);

  const KeyBackup backup{.file_id = file.file_id,
                         .kdf = file.kdf,
                         .flags = file.flags,
                         .key_binding = file.key_binding,
                         .root_key = file.unlock(derive_kek(file, passphrase))};
  const std::optional<IoError> unflushed = atomic_write_file(destination, backup.seal(backup_passphrase),
                                                             rights_taken_from(key_path_, destination));
  record("key backup export", AuditEventKind::KeyBackupExported, encode_path_detail(destination), unflushed);
}

void restore_key_from_backup(const std::string& backup_path, std::string_view backup_passphrase,
                             std::string_view new_passphrase, const std::string& database_path) {
  const std::string bytes = read_whole_file(backup_path, KeyBackup::kSize);
  const std::string path = resolve_path(database_path);
  DatabaseFile database = open_database_file(path);  // locked to the end
  const KeyBackup backup = KeyBackup::open(bytes, backup_passphrase);
  const RootSubkeys keys = derive_root_subkeys(backup.root_key);
  if (database.header.file_id != backup.file_id || !has_keys(database.header, keys))
    throw StorageError(StorageError::KeyFileMismatch)
        .with_remedy(to_utf8_lossy(backup_path) + " is the key backup of another database");

  const auto txn_manager = TxnManager::open(std::make_unique<FileIo>(std::move(database.file)),
                                            {keys.page_key, keys.mac_key, backup.key_binding},
                                            {.v1_required = (backup.flags & KeyFile::kAuthenticated) != 0});
  uint16_t flags = backup.flags;
  if (txn_manager->v1_required()) {
    upgrade_audit_log(path, backup, keys);
    flags = KeyFile::kAuthenticated | KeyFile::kCurrentAuditLog;
  }
  const auto salt = random_bytes<sizeof(Salt16)>();
  const Key32 kek = derive_kek(backup.kdf, new_passphrase, salt);
  const KeyFile file = KeyFile::restore_from_backup(backup, flags, salt, kek);
  // Who could read the old one goes on. A lost one is for whoever may use the database.
  const std::string key_path = key_file_path(path);
  const FileRights rights = rights_of(path_exists(key_path) ? key_path : path);
  if (const auto unflushed = atomic_write_file(key_path, file.encode(), rights))
    throw StorageError(StorageError::DurabilityFailureAfterOperation, "key-file restore", *unflushed);
}

}  // namespace vorlane
