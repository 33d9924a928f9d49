#include "base/storage_error.h"
#include "core/database.h"
#include "core/database_files.h"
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
  const std::string new_key_path = key_file_path(destination);
  check_no_leftovers(destination, new_key_path);

  CreatedFiles created;
  copy_key_file(new_key_path, created);
  CancellableFileIo copy(create_database_file(destination, permissions_of(path_), created),
                         effective_cancel_token());
  copy_pages(*txn_manager_, copy);
  copy_key_stores(new_key_path, created);
  sync_directory(destination);
  check_no_audit_leftovers(destination);  // again: this took a while
  created.keep();
}

void DatabaseCore::copy_key_file(const std::string& new_key_path, CreatedFiles& created) {
  const std::lock_guard lock(key_file_mutex_);
  read_key_file();  // throws unless it is the right one
  copy_file_durable(key_path_, new_key_path);
  created.add(new_key_path);
}

void DatabaseCore::copy_key_stores(const std::string& new_key_path, CreatedFiles& created) {
  const KeyRegistry::StoresLock no_growth = keys_.hold_stores();
  for (const auto path_beside : {RegionKeyStore::path_beside, AtomKeyStore::path_beside}) {
    const std::string store = path_beside(key_path_), new_store = path_beside(new_key_path);
    if (!path_exists(store)) continue;
    copy_file_durable(store, new_store);
    created.add(new_store);
  }
}

}  // namespace vorlane
