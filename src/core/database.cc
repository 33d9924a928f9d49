#include "core/database.h"

#include <cerrno>
#include <new>
#include <utility>

#include "base/heap.h"
#include "base/lock_or_cancel.h"
#include "base/storage_error.h"
#include "core/work_scope.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

// What a commit frees is wiped by the next one, since the older slot reaches it until then.
void wipe_last_freed_pages(TxnManager& manager) noexcept {
  if (manager.generation() == 0) return;  // nothing was written
  try {
    std::unique_ptr<WriteTxn> txn = manager.begin_write();
    txn->force_rewrite({});
    commit(std::move(txn));
  } catch (...) {  // the first commit after the next opening makes up for it
  }
}

}  // namespace

DatabaseCore::DatabaseCore(DatabaseParts parts, AuditEventKind event, std::string_view detail)
    : path_(std::move(parts.path)),
      key_path_(std::move(parts.key_path)),
      file_id_(parts.key_file.file_id),
      txn_manager_(std::move(parts.txn_manager)),
      key_file_(parts.key_file),
      audit_log_(std::move(parts.audit_log)),
      keys_(path_, key_path_, file_id_, parts.region_keys) {
  keep_end_of_heap();
  if (txn_manager_->v1_required()) require_current_formats("authenticated format policy repair");
  if (!audit_log_) return;
  audit_log_->append(event, detail);
  audit_log_->keep();
}

DatabaseCore::~DatabaseCore() {
  if (path_.empty() || fork_guard_.is_forked()) return;
  if (txn_manager_->options().secure_delete) wipe_last_freed_pages(*txn_manager_);
  try {
    if (audit_log_) audit_log_->append(AuditEventKind::DatabaseClosed);
  } catch (...) {  // the database closes without it
  }
}

std::vector<std::string> DatabaseCore::named_table_names() { return begin_read()->table_names(); }

std::unique_ptr<ReadTxn> DatabaseCore::begin_read(ReadMemory memory) {
  std::unique_ptr<ReadTxn> txn = txn_manager_->begin_read(std::move(memory));
  txn->limits = work_limits();
  return txn;
}

std::unique_ptr<WriteTxn> DatabaseCore::begin_write() {
  std::unique_ptr<WriteTxn> txn = txn_manager_->begin_write();
  txn->limits = work_limits();
  return txn;
}

WorkLimits DatabaseCore::work_limits() const {
  fork_guard_.check();
  WorkLimits limits = WorkScope::find(*this);
  if (limits.cancel == nullptr) {
    const std::lock_guard lock(default_cancel_mutex_);
    limits.cancel = default_cancel_;
  }
  return limits;
}

void DatabaseCore::set_default_cancel(std::shared_ptr<CancelFlag> flag) {
  fork_guard_.check();
  const std::lock_guard lock(default_cancel_mutex_);
  default_cancel_.swap(flag);
}

MemoryGraphLock DatabaseCore::lock_memory_graph() {
  return lock_or_cancel(memory_graph_lock_, effective_cancel_token().get());
}

void DatabaseCore::record(const char* operation, AuditEventKind event, std::string_view detail,
                          const std::optional<IoError>& unflushed) {
  fork_guard_.check();
  std::optional<StorageError> unrecorded;
  if (audit_log_) {
    const std::lock_guard lock(audit_mutex_);
    try {
      audit_log_->append(event, detail);
    } catch (const StorageError& failure) {
      unrecorded = failure;
    } catch (const std::bad_alloc&) {  // the operation is complete all the same
      unrecorded = StorageError(StorageError::Io, IoError::from_errno(ENOMEM));
    }
  }
  if (unflushed && unrecorded)
    throw StorageError(StorageError::DurabilityAndAuditFailureAfterOperation, operation, *unflushed,
                       *unrecorded);
  if (unflushed) throw StorageError(StorageError::DurabilityFailureAfterOperation, operation, *unflushed);
  if (unrecorded) throw StorageError(StorageError::AuditFailureAfterOperation, operation, *unrecorded);
}

std::optional<AuditReading> DatabaseCore::read_audit_log() {
  fork_guard_.check();
  if (!audit_log_) return std::nullopt;
  const std::lock_guard lock(audit_mutex_);
  return AuditReading{read_audit_history(path_), audit_log_->key(), audit_log_->missing_at_open()};
}

std::vector<SegmentVerification> DatabaseCore::audit_report() {
  check_audit_log();
  const std::optional<AuditReading> log = read_audit_log();
  return verify_audit_history(log->history, log->key, file_id_);
}

SegmentReport DatabaseCore::verify_live_audit_segment() {
  fork_guard_.check();
  check_audit_log();
  const std::lock_guard lock(audit_mutex_);
  check_no_pending_audit_recovery(audit_log_->path());
  return verify_audit_segment(audit_log_->path(), audit_log_->key());
}

void DatabaseCore::check_audit_log() const {
  if (!audit_log_) throw StorageError::io("audit logging is not enabled");
}

}  // namespace vorlane
