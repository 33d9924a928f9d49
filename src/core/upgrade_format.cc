#include <mutex>

#include "base/storage_error.h"
#include "core/database.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

void rewrite_tables(DatabaseCore& database, const std::vector<std::string>& names) {
  std::unique_ptr<WriteTxn> txn = database.begin_write();
  txn->force_rewrite(names);
  commit(std::move(txn));
}

}  // namespace

bool DatabaseCore::upgrade_audit_log() {
  if (!audit_log_) return false;
  const std::lock_guard lock(audit_mutex_);
  return audit_log_->upgrade();
}

// Once commit slots must have tags, the key file says so, and that the audit log must have its current
// format.
void DatabaseCore::require_current_formats(const char* operation) {
  if (key_path_.empty()) return;
  KeyFile file = key_file_;
  file.flags |= KeyFile::kAuthenticated;
  if (audit_log_) file.flags |= KeyFile::kCurrentAuditLog;
  if (file.flags == key_file_.flags && file.pending == 0) return;

  upgrade_audit_log();
  file.reseal(derive_keyfile_data_mac_key(txn_manager_->keys().mac_key));
  if (const auto unflushed = write_key_file(file))
    throw StorageError(StorageError::DurabilityFailureAfterOperation, operation, *unflushed);
}

FormatUpgrade DatabaseCore::upgrade_format() {
  const KeyLifecycleGuard lifecycle(keys(), lock_memory_graph());
  const std::lock_guard lock(key_file_mutex_);
  if (!key_path_.empty()) read_key_file();

  const std::vector<std::string> tables = named_table_names();
  rewrite_tables(*this, tables);
  rewrite_tables(*this, {});  // for the other commit slot
  const bool audit_log_rewritten = upgrade_audit_log();

  const WriterLock no_writer = txn_manager_->lock_writer();
  txn_manager_->check_slot_seals();
  require_current_formats("authenticated format policy upgrade");
  return {tables.size(), txn_manager_->upgrade_header_flag(), audit_log_rewritten};
}

}  // namespace vorlane
