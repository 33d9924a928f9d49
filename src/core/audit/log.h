#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "base/fork_guard.h"
#include "core/audit/format.h"
#include "io/file.h"

namespace vorlane {

struct AuditSettings {
  bool enabled = true;
  uint32_t max_rotated_files = 3;           // at least 1 when enabled
  uint64_t max_segment_bytes = 10'485'760;  // the live segment may exceed it by one entry
};

// Which log, whose it is and what proves it.
struct AuditIdentity {
  std::string path;  // of the live segment
  uint64_t binding;  // the file_id of the database
  AuditKey key;
};

// Writes the audit log of one open database: a chain of entries, each with a tag over itself and the tag
// before it. The database owns it and lets one thread at a time call it. No other process writes to the log,
// since the database file is locked.
class AuditLog {
 public:
  // Opens the log beside a database, which must have at least `least_version`, or begins one of `new_version`
  // where there is none.
  static std::unique_ptr<AuditLog> open_or_create(AuditIdentity identity, const AuditSettings& settings,
                                                  uint32_t least_version, uint32_t new_version);

  // Repairs what a crash left: an interrupted rotation or upgrade and an unfinished entry.
  static std::unique_ptr<AuditLog> open(AuditIdentity identity, const AuditSettings& settings,
                                        uint32_t least_version);

  // The new log goes again with its writer unless it is kept.
  static std::unique_ptr<AuditLog> create(AuditIdentity identity, const AuditSettings& settings,
                                          uint32_t version);

  ~AuditLog();
  AuditLog(const AuditLog&) = delete;
  AuditLog& operator=(const AuditLog&) = delete;

  // Returns when the entry lies on stable storage. After a failure the log is as before; where that is
  // uncertain, all later calls fail until the database is opened again.
  void append(AuditEventKind kind, std::string_view detail = {});

  // Rewrites the live segment as version 2. False when it is that already.
  bool upgrade();

  void keep() noexcept { remove_on_drop_ = false; }

  const std::string& path() const noexcept { return identity_.path; }
  const AuditKey& key() const noexcept { return identity_.key; }

  // How many entries the live segment had promised in its header but did not hold when it was opened.
  uint64_t missing_at_open() const noexcept { return missing_at_open_; }

 private:
  AuditLog(AuditIdentity identity, const AuditSettings& settings, const AuditHeader& header);

  void scan_entries();
  void cut_torn_tail(uint64_t end);
  void continue_sequence();
  void rotate();
  void write_entry(AuditEventKind kind, std::string_view detail);
  void take_back(const StorageError& failure);
  File replace_live_segment(const AuditHeader& header);
  void remove_files();

  const AuditIdentity identity_;
  const AuditSettings settings_;
  const ForkGuard fork_guard_;

  // The live segment.
  File file_;
  uint64_t end_ = AuditHeader::kSize;  // of the file, where the next entry goes
  AuditHeader header_;                 // entry_count is kept true here
  Digest32 tip_;                       // the tag of its last entry, or what the first one will be chained to

  uint64_t last_sequence_ = 0;  // of the whole log
  uint64_t missing_at_open_ = 0;
  bool unavailable_ = false;  // the files or the fields above may be wrong
  bool remove_on_drop_ = false;
};

// Throws when there are segments of an older log, which a new one must not take over.
void check_no_retained_generations(const std::string& audit_path);

// The error of opening a log, with what the user can do where the fault lies in the files. Whoever restores a
// backup may meet the log of the database that was there before.
StorageError with_log_remedy(const StorageError& error, const std::string& audit_path);

// Abandons an upgrade that was interrupted before it replaced the live segment.
void recover_audit_upgrade(const std::string& audit_path);

}  // namespace vorlane
