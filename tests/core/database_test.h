#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/random.h"
#include "core/audit/entry_reader.h"
#include "core/builder.h"
#include "core/database_files.h"
#include "support/temporary_folder.h"

namespace vorlane {

// A database in a folder of its own. Its passphrase is "old".
class DatabaseTest : public testing::Test {
 protected:
  DatabaseTest() {
    std::filesystem::create_directory(folder_ / "live");
    builder_.path = folder_ / "live/data.db";
    set_passphrase("old");
  }

  void set_passphrase(std::string_view passphrase) { builder_.passphrase = to_secret(passphrase); }

  // A closed database whose passphrase is quick to try, for tests that open it often.
  void create_quick() {
    builder_.create();
    KeyFile file = KeyFile::decode(read_file(key_path()));
    const Key32 root_key = file.unlock(derive_kek(file.kdf, view(*builder_.passphrase), file.salt));
    file.kdf = Kdf::argon2id(8, 1, 1);
    const auto salt = random_bytes<sizeof(Salt16)>();
    file.rewrap(root_key, salt, derive_kek(file.kdf, view(*builder_.passphrase), salt));
    write_file(key_path(), file.encode());
  }

  std::string key_path() const { return key_file_path(builder_.path); }

  // As a memory engine does that finds no atoms. Before that no key can be reserved.
  static void compare_keys(KeyRegistry& keys) {
    keys.repair_region_store({});
    keys.repair_atom_store({});
  }

  // What the audit log tells, which must be authentic.
  static std::vector<std::string> events(DatabaseCore& database) {
    for (const SegmentVerification& segment : database.audit_report())
      EXPECT_TRUE(segment.report.chain_valid);
    const AuditSegment segment = std::move(database.read_audit_log()->history.segments.front());
    AuditEntryReader reader(segment.file, segment.size);
    std::vector<std::string> events;
    uint64_t offset = AuditHeader::kSize;
    while (const auto entry = reader.find_entry(offset)) {
      const std::string detail = audit_entry_detail_text(entry->kind, entry->detail);
      events.push_back(std::string(display_name(entry->kind)) + (detail.empty() ? "" : ": ") + detail);
      offset += entry->size();
    }
    return events;
  }

  std::string keep_files(std::string_view name) {
    copy_folder(folder_ / "live", folder_ / name);
    return folder_ / name;
  }
  void set_files(const std::string& kept) { copy_folder(kept, folder_ / "live"); }

  const TemporaryFolder folder_;
  DatabaseBuilder builder_{.argon2_profile = Argon2Profile::Iot};

 private:
  static void copy_folder(const std::string& from, const std::string& to) {
    std::filesystem::remove_all(to);
    std::filesystem::copy(from, to, std::filesystem::copy_options::recursive);
  }
};

}  // namespace vorlane
