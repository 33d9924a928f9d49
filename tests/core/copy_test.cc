#include <sys/stat.h>
#include <unistd.h>

#include <climits>
#include <map>

#include "core/database_test.h"
#include "core/key_admin.h"
#include "crypto/key_wrap.h"
#include "support/failure.h"
#include "support/faults.h"
#include "txn/tree/cursor.h"
#include "txn/whole_file/integrity.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

namespace fs = std::filesystem;
using Copy = void (DatabaseCore::*)(const std::string&);
using Entries = std::map<std::string, std::string>;

void fill(DatabaseCore& database, const Entries& entries) {
  auto txn = database.begin_write();
  OpenTable* table = txn->find_table("table");
  if (table == nullptr) table = &txn->create_table("table");
  for (const auto& [key, value] : entries) txn->insert(*table, key, value);
  commit(std::move(txn));
}

Entries read_entries(DatabaseCore& database) {
  const auto txn = database.begin_read();
  Entries entries;
  Cursor cursor(*txn, txn->find_tree("table")->root);
  for (bool more = cursor.seek(""); more; more = cursor.next())
    entries[std::string(cursor.key())] = cursor.value();
  return entries;
}

// Whoever works with a database as root for once must not lock its owner out, nor let anybody else in.
TEST_F(DatabaseTest, StaysWithItsOwnerThroughEverything) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  constexpr uid_t kOwner = 4711;
  create_quick();
  fs::remove(audit_log_path(builder_.path));
  for (const std::string& path : {builder_.path, key_path()}) {
    ASSERT_EQ(chown(path.c_str(), kOwner, kOwner), 0);
    fs::permissions(path, fs::perms(0640));
  }
  const std::string escrow = folder_ / "live/escrow";
  builder_.region_keys = true;
  builder_.audit.max_segment_bytes = 1;
  {
    const auto database = builder_.open();
    compare_keys(database->keys());
    database->keys().reserve_region_key(1, {});
    database->keys().reserve_atom_key(1, {});
    database->change_passphrase("old", "new");
    database->backup(folder_ / "live/backup.db");
    database->compact(folder_ / "live/compact.db");
    database->export_key_backup("new", "escrow", escrow);
  }
  restore_key_from_backup(escrow, "escrow", "new", folder_ / "live/backup.db");
  fs::remove(key_path());
  restore_key_from_backup(escrow, "escrow", "new", builder_.path);

  size_t count = 0;
  for (const auto& file : fs::directory_iterator(folder_ / "live")) {
    struct stat status;
    ASSERT_EQ(lstat(file.path().c_str(), &status), 0);
    EXPECT_EQ(status.st_uid, kOwner) << file;
    EXPECT_EQ(status.st_gid, kOwner) << file;
    EXPECT_EQ(status.st_mode & 0777, 0640) << file;
    ++count;
  }
  EXPECT_GT(count, 13);
}

TEST_F(DatabaseTest, KeepsItsContentsThroughEverything) {
  const std::string escrow = folder_ / "escrow";
  const Entries entries = {{"a", "1"}, {"b", std::string(20'000, 'x')}};
  {
    const auto database = builder_.create();
    fill(*database, entries);
    database->change_passphrase("old", "new");
    const mode_t usual = umask(0077);
    database->export_key_backup("new", "escrow", escrow);
    umask(usual);
    EXPECT_EQ(fs::status(escrow).permissions(), fs::perms(0600));
    database->backup(folder_ / "backup.db");
  }
  set_passphrase("new");
  EXPECT_EQ(read_entries(*builder_.open()), entries);
  builder_.path = folder_ / "backup.db";
  builder_.open()->compact(folder_ / "compact.db");
  builder_.path = folder_ / "compact.db";
  const fs::perms readers = fs::status(key_path()).permissions();
  fs::permissions(builder_.path, fs::perms(0600));
  restore_key_from_backup(escrow, "escrow", "newest", builder_.path);
  EXPECT_EQ(fs::status(key_path()).permissions(), readers);  // one of them may be its owner
  set_passphrase("newest");
  const auto database = builder_.open();
  EXPECT_EQ(read_entries(*database), entries);
  EXPECT_TRUE(integrity_check(database->txn_manager()).findings.empty());
}

// Each test copies in both ways.
class CopyTest : public DatabaseTest, public testing::WithParamInterface<Copy> {
 protected:
  CopyTest() {
    create_quick();
    builder_.region_keys = true;
    database_ = builder_.open();
    compare_keys(database_->keys());
    fill(*database_, {{"a", "1"}, {"b", std::string(20'000, 'x')}});
  }

  void copy(const std::string& destination) { ((*database_).*GetParam())(destination); }
  std::string failure_to_copy() {
    return failure_of([&] { copy(copy_path_); });
  }

  std::shared_ptr<DatabaseCore> database_;
  const std::string copy_path_ = folder_ / "copy/data.db";
};

TEST_P(CopyTest, OpensAsTheOriginal) {
  const KeyRef atom = database_->keys().reserve_atom_key(5, aes_kw_wrap(Key32(), Key32()));
  const Entries entries = read_entries(*database_);
  fs::create_directory(folder_ / "copy");
  fs::permissions(key_path(), fs::perms::owner_read | fs::perms::owner_write);
  copy(copy_path_);
  EXPECT_EQ(
      events(*database_).back(),
      (GetParam() == &DatabaseCore::backup ? "Backup created: " : "Compaction performed: ") + copy_path_);
  fill(*database_, {{"c", "3"}});

  const std::string original_keys = key_path();
  builder_.path = copy_path_;
  EXPECT_EQ(read_file(key_path()), read_file(original_keys));
  EXPECT_EQ(fs::status(key_path()).permissions(), fs::status(original_keys).permissions());
  EXPECT_EQ(std::distance(fs::directory_iterator(folder_ / "copy"), {}), 3);
  const auto copied = builder_.open();
  EXPECT_EQ(read_entries(*copied), entries);
  EXPECT_EQ(copied->keys().scan_atom_slots(), std::vector<KeyRef>{atom});
  EXPECT_EQ(events(*copied), std::vector<std::string>{"Database opened"});
}

TEST_P(CopyTest, RefusesATakenPlace) {
  fs::create_directory(folder_ / "copy");
  write_file(copy_path_, "mine");
  EXPECT_EQ(failure_to_copy(), "I/O error: File exists (os error 17): " + copy_path_);
  EXPECT_EQ(read_file(copy_path_), "mine");
  fs::remove(copy_path_);

  write_file(copy_path_ + ".vorlane-audit", "");
  EXPECT_EQ(failure_to_copy().find("I/O error: audit log already exists at " + copy_path_), 0);
  EXPECT_EQ(std::distance(fs::directory_iterator(folder_ / "copy"), {}), 1);

  fs::remove(copy_path_ + ".vorlane-audit");
  const auto txn = database_->begin_write();
  EXPECT_EQ(failure_to_copy(), "a write transaction is already active");
  EXPECT_TRUE(fs::is_empty(folder_ / "copy"));
}

// Wherever it is stopped, the copy is there with all its keys, or can be made again.
TEST_P(CopyTest, IsWholeOrNotThereAfterAKill) {
  database_->keys().reserve_region_key(5, Key32());
  const KeyRef atom = database_->keys().reserve_atom_key(5, aes_kw_wrap(Key32(), Key32()));
  builder_.audit.enabled = false;  // a log that missed an event takes no more until it is opened anew
  database_.reset();
  database_ = builder_.open();
  builder_.path = copy_path_;
  const auto clear = [&] {
    fs::remove_all(folder_ / "copy");
    fs::create_directory(folder_ / "copy");
  };
  const auto inspect = [&] {
    if (fs::exists(copy_path_)) {
      fs::rename(copy_path_, folder_ / "renamed");  // its keys are still those of a database
      EXPECT_NE(failure_to_copy(), "");
      fs::rename(folder_ / "renamed", copy_path_);
    } else {
      copy(copy_path_);
    }
    const auto copied = builder_.open();
    EXPECT_EQ(read_entries(*copied), read_entries(*database_));
    EXPECT_EQ(copied->keys().scan_atom_slots(), std::vector<KeyRef>{atom});
    EXPECT_EQ(copied->keys().scan_region_slots().size(), 1);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder_ / "copy"), {}), 4);
  };
  for_each_power_cut(clear, [&] { failure_to_copy(); }, inspect);
}

TEST_P(CopyTest, SurvivesALossOfPower) {
  for (const Loss& loss : kEveryLoss) {
    fs::remove_all(folder_ / "copy");
    fs::create_directory(folder_ / "copy");
    {
      const PowerCut cut(INT_MAX, loss);
      copy(copy_path_);
    }
    DatabaseBuilder builder = builder_;
    builder.path = copy_path_;
    EXPECT_EQ(read_entries(*builder.open()), read_entries(*database_));
  }
}

TEST_P(CopyTest, NeedsAKeyFile) {
  database_ =
      DatabaseBuilder{.passphrase = to_secret("x"), .argon2_profile = Argon2Profile::Iot}.create_in_memory();
  fs::create_directory(folder_ / "copy");
  EXPECT_EQ(failure_to_copy(), "I/O error: an in-memory database has no key file");
  EXPECT_TRUE(fs::is_empty(folder_ / "copy"));
}

TEST_P(CopyTest, LeavesNothingAfterAFailure) {
  database_->keys().reserve_region_key(5, Key32());
  fs::create_directory(folder_ / "copy");
  const std::string not_noted = "completed, but audit logging failed";
  bool failed = true;
  for (int n = 0; failed; ++n) {
    std::string failure;
    {
      const FailingCall fault(n);
      failure = failure_to_copy();
      failed = FailingCall::happened();
    }
    const bool is_complete = failure.empty() || failure.find(not_noted) != std::string::npos;
    EXPECT_TRUE(is_complete || fs::is_empty(folder_ / "copy")) << "call " << n << ": " << failure;
    for (const auto& file : fs::directory_iterator(folder_ / "copy")) fs::remove(file);
  }
}

INSTANTIATE_TEST_SUITE_P(, CopyTest, testing::Values(&DatabaseCore::backup, &DatabaseCore::compact),
                         [](const auto& info) { return info.index == 0 ? "Backup" : "Compact"; });

}  // namespace
}  // namespace vorlane
