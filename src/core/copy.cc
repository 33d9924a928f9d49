#include "base/storage_error.h"
#include "core/database.h"
#include "core/database_files.h"
#include "core/new_database_files.h"
#include "io/directory.h"
#include "io/durable_file.h"
#include "io/file_io.h"
#include "txn/whole_file/backup.h"
#include "txn/whole_file/compact.h"

namespace vorlane {
namespace {

// The file of a copy. Every page comes by here, so this is where a cancellation ends the work.
class CancellableFileIo : public FileIo {
 public:
  CancellableFileIo(LockedFile file, std::shared_ptr<CancelFlag> cancel)
      : FileIo(std::move(file)), cancel_(std::move(cancel)) {}

 private:
  void do_write(uint64_t offset, std::string_view bytes) override {
    poll_cancel(cancel_.get());
    FileIo::do_write(offset, bytes);
  }

  const std::shared_ptr<CancelFlag> cancel_;  // may be null
};

}  // namespace

void DatabaseCore::backup(const std::string& destination) {
  copy_to(destination, backup_to);
  record("database backup", AuditEventKind::BackupCreated, encode_path_detail(destination));
}

void DatabaseCore::compact(const std::string& destination) {
  copy_to(destination, compact_to);
  record("database compaction", AuditEventKind::CompactionPerformed, encode_path_detail(destination));
}

// The copy gets no audit log: it begins its own when it is opened.
void DatabaseCore::copy_to(const std::string& destination, CopyPages* copy_pages) {
  const MemoryGraphLock no_memory_writes = lock_memory_graph();
  const SharedKeyLifecycle no_key_changes = keys().share_lifecycle();
  const std::string path = absolute_path(destination);  // the process may change its directory meanwhile
  NewDatabaseFiles files(path, key_file_path(path));
  copy_keys(key_file_path(path), files);
  CancellableFileIo copy(files.create_database(rights_of(path_)), effective_cancel_token());
  copy_pages(*txn_manager_, copy);
  files.give_names();
  files.keep();
}

void DatabaseCore::copy_keys(const std::string& new_key_path, NewDatabaseFiles& files) {
  const KeyRegistry::StoresLock no_growth = keys_.hold_stores();
  const std::lock_guard lock(key_file_mutex_);
  read_key_file();  // throws unless it is the right one
  copy_file_durable(key_path_, files.create_beside(new_key_path, rights_of(key_path_)));
  for (const auto path_beside : {RegionKeyStore::path_beside, AtomKeyStore::path_beside})
    if (const std::string store = path_beside(key_path_); path_exists(store))
      copy_file_durable(store, files.create_beside(path_beside(new_key_path), rights_of(store)));
}

}  // namespace vorlane
