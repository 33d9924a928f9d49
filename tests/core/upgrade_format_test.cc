#include "core/database_test.h"
#include "core/key_admin.h"
#include "support/failure.h"
#include "support/faults.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

namespace fs = std::filesystem;

// Databases as older versions left them: some parts have no tags yet.
class UpgradeFormatTest : public DatabaseTest {
 protected:
  UpgradeFormatTest() {
    create_quick();
    const auto database = builder_.open();
    auto txn = database->begin_write();
    txn->insert(txn->create_table("table"), "key", "value");
    commit(std::move(txn));
  }

  // The key file and the audit log are older than the commits.
  void make_beside_old() {
    KeyFile file = KeyFile::decode(read_file(key_path()));
    const Key32 kek = derive_kek(file.kdf, "old", file.salt), root_key = file.unlock(kek);
    file.flags = 0;
    file.rewrap(root_key, file.salt, kek);
    write_file(key_path(), file.encode());

    const AuditKey audit_key(derive_root_subkeys(root_key).audit_key);
    fs::remove(audit_path_);
    AuditLog::create({audit_path_, file.file_id, audit_key}, {}, 1)->keep();

    const KeyBackup backup{file.file_id, file.kdf, file.flags, file.key_binding, root_key};
    write_file(backup_, backup.seal("backup"));
  }

  void make_commits_old() {
    std::string bytes = read_file(builder_.path);
    FileHeader header = FileHeader::decode(bytes);
    header.format_flags = 0;
    for (CommitSlot& slot : header.slots) slot.format = SlotFormat::Legacy;
    write_file(builder_.path, bytes.replace(0, FileHeader::kSize, header.encode()));
  }

  // Which parts have the current format: commits, key file, audit log.
  std::string current_parts() {
    const FileHeader header = FileHeader::decode(read_file(builder_.path));
    std::string parts;
    if (header.format_flags == 1 && header.slots[0].format == SlotFormat::V1 &&
        header.slots[1].format == SlotFormat::V1)
      parts += "commits ";
    if (KeyFile::decode(read_file(key_path())).flags == 3) parts += "keys ";
    if (AuditHeader::decode(read_file(audit_path_)).version == 2) parts += "log";
    return parts;
  }

  std::string failure_to_restore() {
    return failure_of([&] { restore_key_from_backup(backup_, "backup", "new", builder_.path); });
  }

  const std::string audit_path_ = audit_log_path(builder_.path);
  const std::string backup_ = folder_ / "backup";
};

TEST_F(UpgradeFormatTest, FollowsTheCommits) {
  make_beside_old();
  const std::string old = keep_files("old");
  builder_.open();
  EXPECT_EQ(current_parts(), "commits keys log");

  set_files(old);
  EXPECT_EQ(failure_to_restore(), "");
  EXPECT_EQ(current_parts(), "commits keys log");
  set_passphrase("new");
  builder_.open();
}

TEST_F(UpgradeFormatTest, UpgradesEverythingWhenAsked) {
  make_beside_old();
  make_commits_old();
  EXPECT_EQ(failure_to_restore(), "");
  set_passphrase("new");
  const auto database = builder_.open();
  EXPECT_EQ(current_parts(), "");

  for (const bool first : {true, false}) {
    const FormatUpgrade upgrade = database->upgrade_format();
    EXPECT_EQ(upgrade.tables, 1);
    EXPECT_TRUE(upgrade.header_is_sealed);
    EXPECT_EQ(upgrade.audit_log_rewritten, first);
    EXPECT_EQ(current_parts(), "commits keys log");
  }
  std::string value;
  const auto txn = database->begin_read();
  EXPECT_TRUE(txn->get(*txn->find_tree("table"), "key", value));
  EXPECT_EQ(value, "value");
}

TEST_F(UpgradeFormatTest, KnowsItsFileAgainWhenItHasFailed) {
  make_beside_old();
  make_commits_old();
  const std::string old = keep_files("old");
  bool has_failed = true;
  for (int call = 0; has_failed; ++call) {
    SCOPED_TRACE(call);
    set_files(old);
    const auto database = builder_.open();
    const auto upgrade = [&] { return failure_of([&] { database->upgrade_format(); }); };
    {
      const FailingCall failing(call);
      upgrade();
      has_failed = FailingCall::happened();
    }
    EXPECT_EQ(upgrade().find("file was changed"), std::string::npos);
  }
}

TEST_F(UpgradeFormatTest, RefusesOldCommitsAfterwards) {
  make_commits_old();
  const std::string refusal = "commit-slot downgrade detected";
  EXPECT_EQ(failure_of([&] { builder_.open(); }).substr(0, refusal.size()), refusal);
}

}  // namespace
}  // namespace vorlane
