#pragma once

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

#include "core/audit/log.h"
#include "core/audit/verify.h"
#include "support/temporary_folder.h"

namespace vorlane {

// The audit log of one database, in a folder of its own. Three entries fill a segment.
class AuditLogTest : public testing::Test {
 protected:
  static constexpr uint64_t kFileId = 7;

  AuditLogTest() { std::filesystem::create_directory(folder_ / "live"); }

  std::unique_ptr<AuditLog> open(uint32_t least_version = 1) {
    return AuditLog::open_or_create({path_, kFileId, key_}, settings_, least_version, version_);
  }

  // What one process does that opens the log, appends so many entries and leaves it.
  void append(int count) {
    const auto log = open();
    log->keep();
    for (int i = 0; i < count; ++i) log->append(AuditEventKind::DatabaseOpened);
  }

  void begin_log(uint32_t version, int entries) {
    version_ = version;
    std::filesystem::remove_all(folder_ / "live");
    std::filesystem::create_directory(folder_ / "live");
    if (entries > 0) append(entries);
  }

  std::string keep_files(std::string_view name) {
    copy_folder(folder_ / "live", folder_ / name);
    return folder_ / name;
  }
  void set_files(const std::string& kept) { copy_folder(kept, folder_ / "live"); }

  // The sequence numbers of each segment, the live one first: "0[4..5] 1[1..3]", with "!6" where the chain
  // breaks at entry 6.
  std::string history() {
    std::string text;
    const AuditHistory history = read_audit_history(database_);
    for (const auto& [generation, report] : verify_audit_history(history, key_, kFileId)) {
      text += fmt::format("{}{}[", text.empty() ? "" : " ", generation.number);
      if (report.first_sequence) text += fmt::format("{}..{}", *report.first_sequence, *report.last_sequence);
      text += ']';
      if (!report.chain_valid) text += '!';
      if (report.chain_break_at) text += fmt::format("{}", *report.chain_break_at);
    }
    return text;
  }

  const TemporaryFolder folder_;
  const std::string database_ = folder_ / "live/data.db";
  const std::string path_ = audit_log_path(database_);
  const AuditKey key_{Key32()};
  AuditSettings settings_{.max_rotated_files = 3,
                          .max_segment_bytes = AuditHeader::kSize + 3 * AuditEntry::kOverhead};
  uint32_t version_ = 2;

 private:
  static void copy_folder(const std::string& from, const std::string& to) {
    std::filesystem::remove_all(to);
    std::filesystem::copy(from, to, std::filesystem::copy_options::recursive);
  }
};

}  // namespace vorlane
