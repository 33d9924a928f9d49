#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/attachments.h"
#include "base/cancel.h"
#include "base/fork_guard.h"
#include "core/audit/log.h"
#include "core/audit/verify.h"
#include "core/key_registry.h"
#include "crypto/key_file.h"
#include "txn/manager.h"

namespace vorlane {

class NewDatabaseFiles;

// What a database is made of, as its builder has opened or created it.
struct DatabaseParts {
  std::string path;      // absolute; empty when the database lives in memory
  std::string key_path;  // likewise
  KeyFile key_file;
  std::optional<RegionStoreKeys> region_keys;
  std::unique_ptr<TxnManager> txn_manager;
  std::unique_ptr<AuditLog> audit_log;  // null when none is kept
};

// The audit log of a database at one moment, for those who read it.
struct AuditReading {
  AuditHistory history;
  AuditKey key;
  uint64_t missing_at_open;  // entries that the live segment should have held when the database was opened
};

// What DatabaseCore::upgrade_format() did.
struct FormatUpgrade {
  size_t tables;             // that were written anew
  bool header_is_sealed;     // the file itself refuses commits without a tag
  bool audit_log_rewritten;  // false: there was nothing to do
};

// One open database: everything that those who work with it share. It is held by std::shared_ptr and closes
// with the last one; what it handed out must end before. Any thread may call it. In a forked child every call
// fails with `DatabaseLocked`, and the end changes no file.
class DatabaseCore : public std::enable_shared_from_this<DatabaseCore> {
 public:
  // The event, that it was opened or created, begins its part of the audit log.
  DatabaseCore(DatabaseParts parts, AuditEventKind event, std::string_view detail = {});
  ~DatabaseCore();
  DatabaseCore(const DatabaseCore&) = delete;
  DatabaseCore& operator=(const DatabaseCore&) = delete;

  const std::string& path() const noexcept { return path_; }
  const std::string& key_path() const noexcept { return key_path_; }
  uint64_t file_id() const noexcept { return file_id_; }

  // A transaction gets the limits that are in force for its thread when it begins. Whoever has one
  // also holds the database.
  std::unique_ptr<ReadTxn> begin_read(ReadMemory memory = {});
  std::unique_ptr<WriteTxn> begin_write();  // throws `WriteTransactionActive` when somebody else writes
  TxnManager& txn_manager() const noexcept { return *txn_manager_; }
  std::vector<std::string> named_table_names();

  // What the WorkScopes of the calling thread say; the default flag where they name none.
  WorkLimits work_limits() const;
  std::shared_ptr<CancelFlag> effective_cancel_token() const { return work_limits().cancel; }
  void set_default_cancel(std::shared_ptr<CancelFlag> flag);  // may be null

  // The keys of memory regions and atoms. Ask for it anew where a fork may have come between.
  KeyRegistry& keys() {
    fork_guard_.check();
    return keys_;
  }

  // Waits for the turn of a memory write, a copy or a format upgrade; a cancellation ends the wait. This lock
  // comes before all others.
  [[nodiscard]] MemoryGraphLock lock_memory_graph();

  // What other rooms keep for this database.
  Attachments& attachments() {
    fork_guard_.check();
    return attachments_;
  }

  // The passphrase and what it protects. A database in memory has no key file, so these fail.
  bool verify_passphrase(std::string_view passphrase);
  void change_passphrase(std::string_view old_passphrase, std::string_view new_passphrase);
  // Writes the root key to a file under a passphrase of its own; restore_key_from_backup() reads it.
  void export_key_backup(std::string_view passphrase, std::string_view backup_passphrase,
                         const std::string& destination);

  // Write the committed state to a new database with the same passphrase and keys, page by page or packed
  // densely. Nothing is left of it after a failure. Readers go on meanwhile and memory writes wait. Other
  // writers are refused, as these are while there is one.
  void backup(const std::string& destination);
  void compact(const std::string& destination);

  // Gives a database that older versions wrote the current format throughout, so that nobody can put older
  // parts in the place of newer ones unnoticed. Older versions cannot open it any more.
  FormatUpgrade upgrade_format();

  // Notes in the audit log, if there is one, that an operation is complete. What failed with it, `unflushed`
  // or the note, is thrown as an error that says so: the operation stays done.
  void record(const char* operation, AuditEventKind event, std::string_view detail = {},
              const std::optional<IoError>& unflushed = std::nullopt);

  std::optional<AuditReading> read_audit_log();  // nothing when none is kept

  // Verify the whole audit log, one result for each segment and the live one first, or the live one alone.
  // They throw when no log is kept.
  std::vector<SegmentVerification> audit_report();
  SegmentReport verify_live_audit_segment();

 private:
  // With key_file_mutex_ held:
  const KeyFile& read_key_file() const;
  std::optional<IoError> write_key_file(const KeyFile& file);
  void require_current_formats(const char* operation);

  void check_audit_log() const;  // throws when there is none
  bool upgrade_audit_log();

  using CopyPages = void(TxnManager& manager, PageIo& copy);
  void copy_to(const std::string& destination, CopyPages* copy_pages);
  void copy_keys(const std::string& new_key_path, NewDatabaseFiles& files);

  const ForkGuard fork_guard_;
  const std::string path_;
  const std::string key_path_;
  const uint64_t file_id_;
  const std::unique_ptr<TxnManager> txn_manager_;

  // Locks are taken in this order, those of the keys after the first.
  std::timed_mutex memory_graph_lock_;
  std::mutex key_file_mutex_;
  KeyFile key_file_;  // as it was last read or written
  std::mutex audit_mutex_;
  const std::unique_ptr<AuditLog> audit_log_;  // may be null

  mutable std::mutex default_cancel_mutex_;
  std::shared_ptr<CancelFlag> default_cancel_;

  KeyRegistry keys_;
  Attachments attachments_;
};

}  // namespace vorlane
