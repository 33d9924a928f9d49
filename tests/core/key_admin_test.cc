#include "core/key_admin.h"

#include "core/database_test.h"
#include "support/failure.h"
#include "support/faults.h"
#include "support/refused_allocation.h"

namespace vorlane {
namespace {

namespace fs = std::filesystem;
using Events = std::vector<std::string>;

class KeyAdminTest : public DatabaseTest {
 protected:
  KeyAdminTest() { create_quick(); }

  std::string failure_to_open_with(std::string_view passphrase) {
    set_passphrase(passphrase);
    return failure_of([&] { builder_.open(); });
  }

  std::string failure_to_restore(std::string_view passphrase = "backup") {
    return failure_of([&] { restore_key_from_backup(backup_, passphrase, "new", builder_.path); });
  }

  const std::string backup_ = folder_ / "backup";
  const std::string wrong_ = "incorrect passphrase or wrong key file";
};

TEST_F(KeyAdminTest, ChangesThePassphrase) {
  {
    const auto database = builder_.open();
    const KeyFile before = KeyFile::decode(read_file(key_path()));
    EXPECT_EQ(failure_of([&] { database->change_passphrase("wrong", "new"); }), wrong_);
    EXPECT_TRUE(database->verify_passphrase("old"));
    database->change_passphrase("old", "new");
    EXPECT_FALSE(database->verify_passphrase("old"));
    EXPECT_TRUE(database->verify_passphrase("new"));
    EXPECT_EQ(events(*database).back(), "Passphrase changed");

    KeyFile after = KeyFile::decode(read_file(key_path()));
    EXPECT_NE(after.salt, before.salt);
    after.salt = before.salt;
    after.wrapped_root_key = before.wrapped_root_key;
    after.tag = before.tag;
    EXPECT_EQ(after.encode(), before.encode());
  }
  EXPECT_EQ(failure_to_open_with("old"), wrong_);
  EXPECT_EQ(failure_to_open_with("new"), "");
}

TEST_F(KeyAdminTest, SaysWhatIsDoneWithoutMemoryToNoteIt) {
  const auto database = builder_.open();
  const std::string detail(1000, 'x');
  const RefusedAllocation entry(AuditEntry::kOverhead - sizeof(Digest32) + detail.size() + 1);
  EXPECT_EQ(failure_of([&] { database->record("backup", AuditEventKind::BackupCreated, detail); }),
            "backup completed, but audit logging failed: I/O error: Cannot allocate memory (os error 12)");
}

TEST_F(KeyAdminTest, NoticesAnotherKeyFile) {
  const auto database = builder_.open();
  std::string bytes = read_file(key_path());
  bytes[20] ^= 1;
  write_file(key_path(), bytes);
  EXPECT_EQ(failure_of([&] { database->change_passphrase("old", "new"); }),
            "key file integrity check failed (HMAC mismatch)");
  EXPECT_EQ(read_file(key_path()), bytes);
}

// Whoever is told to replace it may lose a newer one.
TEST_F(KeyAdminTest, AsksForNoOtherKeyFileWhenTheSystemCannotReadIt) {
  const auto remedy_of = [](const std::function<void()>& call) -> std::string {
    try {
      call();
      return "no error";
    } catch (const StorageError& error) {
      return error.remedy();
    }
  };
  std::shared_ptr<DatabaseCore> database;
  const std::function<void()> calls[] = {[&] { database = builder_.open(); },
                                         [&] { database->change_passphrase("old", "old"); }};
  for (const auto& call : calls) {
    {
      const FailingReads fault({.path = key_path()});
      EXPECT_EQ(remedy_of(call), "");
    }
    fs::rename(key_path(), key_path() + ".moved");
    EXPECT_NE(remedy_of(call).find("move aside"), std::string::npos);
    fs::rename(key_path() + ".moved", key_path());
    call();
  }
}

TEST_F(KeyAdminTest, SurvivesPowerCutsDuringAChange) {
  const std::string before = keep_files("before");
  std::shared_ptr<DatabaseCore> database;
  for_each_power_cut(
      [&] {
        set_files(before);
        set_passphrase("old");
        database = builder_.open();
      },
      [&] {
        failure_of([&] { database->change_passphrase("old", "new"); });
        database.reset();
      },
      [&] {
        const bool is_old = failure_to_open_with("old").empty();
        EXPECT_EQ(failure_to_open_with("new"), is_old ? wrong_ : "");
      });
}

TEST_F(KeyAdminTest, RestoresAKeyFile) {
  {
    const auto database = builder_.open();
    EXPECT_EQ(failure_of([&] { database->export_key_backup("wrong", "backup", backup_); }), wrong_);
    EXPECT_FALSE(fs::exists(backup_));
    write_file(backup_, "an older one");
    database->export_key_backup("old", "backup", backup_);
    EXPECT_EQ(fs::file_size(backup_), 124);
    EXPECT_EQ(events(*database).back(), "Key backup exported: " + backup_);
    EXPECT_EQ(failure_to_restore(), "database file is locked by another process");
  }
  fs::remove(key_path());
  EXPECT_EQ(failure_to_restore("wrong"), "key file integrity check failed (HMAC mismatch)");
  EXPECT_EQ(failure_to_restore(), "");
  EXPECT_EQ(failure_to_open_with("old"), wrong_);
  EXPECT_EQ(failure_to_open_with("new"), "");
}

TEST_F(KeyAdminTest, ExportsOverNoFileOfADatabase) {
  builder_.region_keys = true;
  const auto database = builder_.open();
  const auto export_to = [&](const std::string& path) {
    return failure_of([&] { database->export_key_backup("old", "backup", path); });
  };
  for (const std::string& own : {builder_.path, builder_.path + ".vorlane-atomkeys"})
    EXPECT_EQ(export_to(own), "I/O error: " + own + " belongs to the database itself");

  compare_keys(database->keys());
  database->keys().reserve_atom_key(1, {});
  database->keys().reserve_region_key(1, {});
  for (const fs::path& other : fs::directory_iterator(keep_files("other")))
    EXPECT_EQ(export_to(other), "I/O error: " + other.string() + " belongs to a database");

  write_file(backup_, "");
  EXPECT_EQ(export_to(backup_), "");
  EXPECT_EQ(export_to(backup_), "");
}

TEST_F(KeyAdminTest, RefusesTheBackupOfAnother) {
  builder_.open()->export_key_backup("old", "backup", backup_);
  const std::string bytes = read_file(backup_);
  write_file(backup_, bytes + "x");
  EXPECT_EQ(failure_to_restore(),
            "I/O error: " + backup_ + " has incorrect size: expected 124 bytes, found 125");
  write_file(backup_, bytes);

  builder_.path = folder_ / "live/other.db";
  builder_.create();
  const std::string key_file = read_file(key_path());
  EXPECT_EQ(failure_to_restore(), "key file does not match data file (file_id mismatch)");
  EXPECT_EQ(read_file(key_path()), key_file);
}

}  // namespace
}  // namespace vorlane
