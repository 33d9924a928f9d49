#include "core/builder.h"

#include <fmt/format.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <functional>
#include <optional>
#include <utility>

#include "base/byte_order.h"
#include "base/eager.h"
#include "base/random.h"
#include "base/storage_error.h"
#include "base/usable_memory.h"
#include "base/utf8.h"
#include "core/atom_store.h"
#include "core/database_files.h"
#include "core/new_database_files.h"
#include "core/region_store.h"
#include "io/directory.h"
#include "io/durable_file.h"
#include "io/file_io.h"
#include "io/memory_io.h"

namespace vorlane {
namespace {

void check_cache_size(const DatabaseBuilder& builder) {
  if (builder.cache_size == 0) throw StorageError::io("cache_size must be at least 1 page");
}

void check_passphrase(const DatabaseBuilder& builder) {
  if (!builder.passphrase) throw StorageError(StorageError::PassphraseRequired);
}

void check_file_options(const DatabaseBuilder& builder) {
  check_cache_size(builder);
  if (builder.audit.enabled && builder.audit.max_rotated_files == 0)
    throw StorageError::io("audit max_rotated_files must be at least 1");
  check_passphrase(builder);
}

// The other files lie beside the database itself, not beside a link to it. And the process may go to another
// directory while the database is open.
struct Paths {
  explicit Paths(const DatabaseBuilder& builder)
      : database(resolve_path(builder.path)),
        keys(builder.key_path ? absolute_path(*builder.key_path) : key_file_path(database)) {}

  std::string database;
  std::string keys;
};

Kdf choose_kdf(const DatabaseBuilder& builder) {
  if (builder.kdf == Kdf::Pbkdf2) return Kdf::pbkdf2(builder.pbkdf2_iterations);
  switch (builder.argon2_profile) {
    case Argon2Profile::Iot:
      return Kdf::argon2id(19'456, 2, 1);
    case Argon2Profile::Server:
      return Kdf::argon2id(131'072, 4, 4);
    default:
      return Kdf::argon2id(65'536, 3, 4);
  }
}

uint64_t new_file_id() { return load_le<uint64_t>(random_bytes<sizeof(uint64_t)>().data()); }

// A database in memory has no key file that a passphrase could unlock, so its keys depend on none.
UnlockedKeyFile keys_without_file() {
  Key32 root_key;
  fill_random(root_key);
  return {.file = {.file_id = new_file_id()}, .keys = derive_root_subkeys(root_key)};
}

// Whoever restores a database may forget its key file, or leave that of another one in its place.
StorageError with_key_remedy(const StorageError& error, const std::string& path) {
  const bool may_be_wrong = error.kind() == StorageError::KeyFileMismatch ||
                            error.kind() == StorageError::InvalidKeyFileMagic ||
                            error.kind() == StorageError::Io;
  if (!may_be_wrong || is_left_unread(error)) return error;
  return error.with_remedy(fmt::format(
      "the key file of this database belongs at {}; first move aside any other that lies there, since its "
      "own database may need it. A copy lies beside every backup, with the passphrase of that time, and "
      "Database.restore_key_from_backup makes it anew from a key backup",
      to_utf8_lossy(path)));
}

UnlockedKeyFile unlock_key_file(const std::string& path, std::string_view passphrase, uint64_t file_id) {
  try {
    return KeyFile::parse(read_whole_file(path, KeyFile::kSize), passphrase, file_id);
  } catch (const StorageError& error) {
    throw with_key_remedy(error, path);
  }
}

StorageKeys storage_keys(const UnlockedKeyFile& unlocked) {
  return {unlocked.keys.page_key, unlocked.keys.mac_key, unlocked.file.key_binding};
}

StorageOptions storage_options(const DatabaseBuilder& builder) {
  return {.cache_size = builder.cache_size,
          .kept_pages = builder.kept_pages,
          .sync_mode = builder.sync_mode,
          .secure_delete = builder.secure_delete};
}

std::unique_ptr<TxnManager> create_txn_manager(const DatabaseBuilder& builder, std::unique_ptr<PageIo> io,
                                               const UnlockedKeyFile& unlocked) {
  return TxnManager::create(std::move(io), storage_keys(unlocked), storage_options(builder),
                            unlocked.file.file_id, derive_key_check(unlocked.keys));
}

std::unique_ptr<AuditLog> open_audit_log(const DatabaseBuilder& builder, const std::string& path,
                                         const UnlockedKeyFile& unlocked, bool v1_required) {
  if (!builder.audit.enabled) return nullptr;
  const bool current_required = (unlocked.file.flags & KeyFile::kCurrentAuditLog) != 0;
  const uint32_t least_version = current_required ? 2 : 1;
  const uint32_t new_version = current_required || v1_required ? 2 : 1;
  const AuditIdentity log{audit_log_path(path), unlocked.file.file_id, AuditKey(unlocked.keys.audit_key)};
  try {
    return AuditLog::open_or_create(log, builder.audit, least_version, new_version);
  } catch (const StorageError& error) {
    throw with_log_remedy(error, log.path);
  }
}

DatabaseParts file_parts(const DatabaseBuilder& builder, const Paths& paths, const UnlockedKeyFile& unlocked,
                         std::unique_ptr<TxnManager> txn_manager) {
  std::unique_ptr<AuditLog> audit_log =
      open_audit_log(builder, paths.database, unlocked, txn_manager->v1_required());
  return {.path = paths.database,
          .key_path = paths.keys,
          .key_file = unlocked.file,
          .region_keys = builder.region_keys ? std::optional(unlocked.region_keys) : std::nullopt,
          .txn_manager = std::move(txn_manager),
          .audit_log = std::move(audit_log)};
}

// Some file systems cannot flush everything, and some folders cannot even be opened, only what lies in them.
// But a disk that fails or is full may have lost what was to be flushed.
void flush_if_possible(const std::function<void()>& flush) {
  try {
    flush();
  } catch (const StorageError& error) {
    const int code = error.io_error().code;
    if (code == EIO || code == ENOSPC || code == EDQUOT) throw;
  }
}

// Whoever made these files, or brought them back, may have ended before they and their names were on the
// disk. What is committed from now on must not go with them.
void settle_files(const Paths& paths) {
  for (const std::string& path : {unnamed_database_path(paths.database), audit_log_path(paths.database)})
    remove_unfinished_writes(path);
  for (const std::string& path :
       {paths.keys, RegionKeyStore::path_beside(paths.keys), AtomKeyStore::path_beside(paths.keys)}) {
    remove_unfinished_writes(path);
    flush_if_possible([&] {
      if (std::optional<File> file = find_regular_file(path, Access::Read)) file->sync_contents();
    });
  }
  flush_if_possible([&] { sync_directory(paths.database); });
  if (directory_of(paths.keys) != directory_of(paths.database))
    flush_if_possible([&] { sync_directory(paths.keys); });
}

}  // namespace

uint64_t default_cache_size() {
  constexpr uint64_t kLeastBytes = unless_eager(16 << 20, 2 << 20);
  constexpr uint64_t kMostBytes = unless_eager(512 << 20, 2 << 20);
  return std::clamp(usable_memory() / 8, kLeastBytes, kMostBytes) / kPageSize;
}

// Not a fixed part: rows in random order of their keys change pages everywhere, and where few are kept, each
// row writes and reads several again.
uint64_t default_kept_pages() {
  constexpr uint64_t kLeastBytes = 16 << 20;
  constexpr uint64_t kForAllElse = 192 << 20;
  const uint64_t memory = std::max(usable_memory(), kForAllElse);
  const uint64_t bytes = std::max((memory - kForAllElse) / 2, kLeastBytes);
  return std::min<uint64_t>(bytes / kPageSize, StorageOptions().kept_pages);
}

std::shared_ptr<DatabaseCore> DatabaseBuilder::open() const {
  check_file_options(*this);
  const Paths paths(*this);
  DatabaseFile database = open_database_file(paths.database);
  const UnlockedKeyFile unlocked = unlock_key_file(paths.keys, view(*passphrase), database.header.file_id);
  if (!has_keys(database.header, unlocked.keys)) throw StorageError(StorageError::BadPassphrase);
  settle_files(paths);

  StorageOptions options = storage_options(*this);
  options.v1_required = (unlocked.file.flags & KeyFile::kAuthenticated) != 0;
  auto txn_manager = TxnManager::open(std::make_unique<FileIo>(std::move(database.file), paths.database),
                                      storage_keys(unlocked), options);
  return std::make_shared<DatabaseCore>(file_parts(*this, paths, unlocked, std::move(txn_manager)),
                                        AuditEventKind::DatabaseOpened);
}

std::shared_ptr<DatabaseCore> DatabaseBuilder::create() const {
  check_file_options(*this);
  const Paths paths(*this);
  NewDatabaseFiles files(paths.database, paths.keys);
  const UnlockedKeyFile unlocked = KeyFile::create(view(*passphrase), new_file_id(), choose_kdf(*this));
  File& key_file = files.create_beside(paths.keys);
  key_file.write(unlocked.file.encode());
  key_file.sync();
  auto txn_manager =
      create_txn_manager(*this, std::make_unique<FileIo>(files.create_database(), paths.database), unlocked);
  files.give_names();

  auto database = std::make_shared<DatabaseCore>(file_parts(*this, paths, unlocked, std::move(txn_manager)),
                                                 AuditEventKind::DatabaseCreated, encode_created_detail(kdf));
  files.keep();
  return database;
}

std::shared_ptr<DatabaseCore> DatabaseBuilder::open_or_create() const {
  const auto exists = [this] {
    std::error_code unknown;  // a link that leads nowhere does exist, and `open` says what is missing
    return std::filesystem::exists(std::filesystem::symlink_status(path, unknown));
  };
  if (exists()) return open();
  try {
    return create();
  } catch (const StorageError&) {
    if (!exists()) throw;
    return open();  // somebody else was faster
  }
}

std::shared_ptr<DatabaseCore> DatabaseBuilder::create_in_memory() const {
  check_cache_size(*this);
  if (region_keys) throw StorageError(StorageError::RegionKeysRequireFile);
  check_passphrase(*this);
  check_kdf(choose_kdf(*this));  // what a file refuses is refused here as well
  const UnlockedKeyFile unlocked = keys_without_file();
  return std::make_shared<DatabaseCore>(
      DatabaseParts{.key_file = unlocked.file,
                    .txn_manager = create_txn_manager(*this, std::make_unique<MemoryIo>(), unlocked)},
      AuditEventKind::DatabaseCreated);
}

}  // namespace vorlane
