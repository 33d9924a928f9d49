#include "core/database.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <climits>
#include <ctime>
#include <functional>
#include <map>

#include "base/bytes.h"
#include "core/database_test.h"
#include "core/key_admin.h"
#include "core/work_scope.h"
#include "support/failure.h"
#include "support/faults.h"
#include "txn/whole_file/integrity.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

namespace fs = std::filesystem;
using Events = std::vector<std::string>;

TEST_F(DatabaseTest, OpensWhatItCreated) {
  uint64_t file_id = 0;
  {
    const auto database = builder_.create();
    file_id = database->file_id();
    EXPECT_EQ(database->path(), builder_.path);
    EXPECT_EQ(database->key_path(), key_path());
    EXPECT_EQ(fs::status(key_path()).permissions(), fs::status(builder_.path).permissions());
    EXPECT_FALSE(database->keys().region_keys_enabled());
    EXPECT_EQ(events(*database), (Events{"Database created: AES-256-CTR, Argon2id"}));
  }
  builder_.region_keys = true;
  const auto database = builder_.open();
  EXPECT_EQ(database->verify_live_audit_segment().entries_verified, 3);
  EXPECT_EQ(database->file_id(), file_id);
  EXPECT_TRUE(database->keys().region_keys_enabled());
  EXPECT_EQ(events(*database),
            (Events{"Database created: AES-256-CTR, Argon2id", "Database closed", "Database opened"}));
}

TEST_F(DatabaseTest, RemovesWhatAKilledProcessLeft) {
  create_quick();
  const std::string intact = keep_files("intact");
  for (const std::string& path :
       {unnamed_database_path(builder_.path), key_path(), audit_log_path(builder_.path)})
    write_file(path + ".tmp.4711.0", "half");
  const std::string foreign = key_path() + ".tmp.old";
  write_file(foreign, "mine");
  builder_.open();
  EXPECT_TRUE(fs::remove(foreign));
  const auto count = [](const fs::path& folder) {
    return std::distance(fs::directory_iterator(folder), fs::directory_iterator());
  };
  EXPECT_EQ(count(folder_ / "live"), count(intact));
}

TEST_F(DatabaseTest, WorksWhereverTheProcessGoes) {
  const fs::path start = fs::current_path();
  fs::current_path(folder_ / "live");
  builder_.path = "data.db";
  const auto database = builder_.create();
  fs::current_path(start);
  EXPECT_TRUE(database->verify_passphrase("old"));
  EXPECT_EQ(events(*database).size(), 1);
}

TEST_F(DatabaseTest, LivesInMemory) {
  builder_.path.clear();
  builder_.kdf = Kdf::Pbkdf2;
  builder_.pbkdf2_iterations = 1;
  EXPECT_EQ(failure_of([&] { builder_.create_in_memory(); }),
            "I/O error: PBKDF2 iterations too low: 1 (minimum 600000)");
  builder_.pbkdf2_iterations = 10'000'000;  // seconds of work
  const std::clock_t begin = std::clock();
  const auto database = builder_.create_in_memory();
  EXPECT_LT(std::clock() - begin, CLOCKS_PER_SEC / 2);
  EXPECT_EQ(database->path(), "");
  EXPECT_EQ(database->named_table_names(), std::vector<std::string>());
  const std::string no_log = "I/O error: audit logging is not enabled";
  EXPECT_EQ(failure_of([&] { database->audit_report(); }), no_log);
  EXPECT_EQ(failure_of([&] { database->verify_live_audit_segment(); }), no_log);
  EXPECT_EQ(failure_of([&] { database->verify_passphrase("old"); }),
            "I/O error: an in-memory database has no key file to verify against");
  EXPECT_NE(failure_of([&] { database->change_passphrase("old", "new"); }), "");
  EXPECT_TRUE(fs::is_empty(folder_ / "live"));
}

TEST_F(DatabaseTest, ChecksItsOptionsFirst) {
  const std::string no_cache = "I/O error: cache_size must be at least 1 page",
                    no_segments = "I/O error: audit max_rotated_files must be at least 1",
                    no_passphrase = "passphrase is required";
  const struct {
    DatabaseBuilder builder;
    std::string of_file, in_memory;
  } cases[] = {
      {{.audit = {.max_rotated_files = 0}, .cache_size = 0}, no_cache, no_cache},
      {{.region_keys = true, .audit = {.max_rotated_files = 0}},
       no_segments,
       "per-region cryptographic erasure requires a file-backed database (not in-memory)"},
      {{.audit = {.enabled = false, .max_rotated_files = 0}}, no_passphrase, no_passphrase},
  };
  for (const auto& [builder, of_file, in_memory] : cases) {
    EXPECT_EQ(failure_of([&] { builder.open(); }), of_file);
    EXPECT_EQ(failure_of([&] { builder.create(); }), of_file);
    EXPECT_EQ(failure_of([&] { builder.create_in_memory(); }), in_memory);
  }
}

// Whoever has the file and the passphrase can read every page, whether a tree reaches it or not.
TEST_F(DatabaseTest, SecureDeleteLeavesNothingToRead) {
  create_quick();
  builder_.secure_delete = true;
  auto database = builder_.open();
  const StorageKeys keys = database->txn_manager().keys();
  const auto is_secret = [](int row) { return row % 3 == 0 || (row > 200 && row < 300); };
  const auto key_of = [&](int row) {  // long, and not all alike: separators get longer and branches split
    return std::to_string(1000 + row) + (is_secret(row) ? "secret" : std::string(row * 37 % 2000, 'k'));
  };
  auto txn = database->begin_write();
  for (int row = 0; row < 600; ++row)
    txn->insert(txn->default_table(), key_of(row),
                is_secret(row) ? std::string(row * 20, 'v') + "secret" : std::string(1000, 'v'));
  commit(std::move(txn));
  txn = database->begin_write();
  for (int row = 0; row < 600; ++row)
    EXPECT_TRUE(!is_secret(row) || txn->remove(txn->default_table(), key_of(row)));
  commit(std::move(txn));
  database->backup(folder_ / "backup");
  database.reset();

  const PageCipher cipher(keys.page_key, keys.mac_key, keys.key_binding);
  for (const std::string& path : {builder_.path, folder_ / "backup"}) {
    const std::string file = read_file(path);
    for (PageId id = 0; page_offset(id + 1) <= file.size(); ++id) {
      const std::span<const char, kSealedPageSize> sealed(&file[page_offset(id)], kSealedPageSize);
      if (std::ranges::count(sealed, '\0') == kSealedPageSize) continue;
      std::array<uint8_t, kPageSize> page;
      cipher.decrypt_page(id, sealed, page);
      EXPECT_EQ(view(page).find("secret"), std::string::npos) << path << ", page " << id;
    }
  }
  EXPECT_TRUE(integrity_check(builder_.open()->txn_manager(), nullptr).findings.empty());
}

TEST_F(DatabaseTest, RefusesWhatItCannotOpen) {
  const auto open = [&] { return failure_of([&] { builder_.open(); }); };
  EXPECT_EQ(open(), "I/O error: No such file or directory (os error 2): " + builder_.path);
  create_quick();
  const std::string intact = keep_files("intact"), key_file = read_file(key_path());

  set_passphrase("wrong");
  EXPECT_EQ(open(), "incorrect passphrase or wrong key file");
  set_passphrase("old");

  write_file(key_path(), key_file.substr(1));
  EXPECT_EQ(open(), "I/O error: " + key_path() + " has incorrect size: expected 172 bytes, found 171");
  fs::remove(key_path());
  EXPECT_EQ(open(), "I/O error: No such file or directory (os error 2): " + key_path());

  // Another key file under the same passphrase, whether it names this database or not.
  for (const bool same_id : {false, true}) {
    const uint64_t file_id = KeyFile::decode(key_file).file_id + (same_id ? 0 : 1);
    write_file(key_path(), KeyFile::create("old", file_id, Kdf::argon2id(8, 1, 1)).file.encode());
    EXPECT_EQ(open(), same_id ? "incorrect passphrase or wrong key file"
                              : "key file does not match data file (file_id mismatch)");
  }

  set_files(intact);
  write_file(builder_.path, "short");
  EXPECT_EQ(open(), "I/O error: the file is too short for a database");
  EXPECT_EQ(read_file(builder_.path), "short");
  set_files(intact);
  EXPECT_EQ(open(), "");
}

// Runs `work` in a forked child and returns its result, which is text.
std::string in_child(const std::function<std::string()>& work) {
  int ends[2];
  EXPECT_EQ(pipe(ends), 0);
  const pid_t child = fork();
  if (child == 0) {
    const std::string result = work();
    const bool is_written = write(ends[1], result.data(), result.size()) == ssize_t(result.size());
    _exit(is_written ? 0 : 1);
  }
  close(ends[1]);
  std::string result(4096, '\0');
  result.resize(size_t(std::max<ssize_t>(0, read(ends[0], result.data(), result.size()))));
  close(ends[0]);
  int status = 0;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  return result;
}

const std::string kLocked = "database file is locked by another process";

TEST_F(DatabaseTest, HasOneOpeningAtATime) {
  const auto database = builder_.create();
  const auto open = [&] { return failure_of([&] { builder_.open(); }); };
  EXPECT_EQ(open(), kLocked);
  EXPECT_EQ(in_child(open), kLocked);
  EXPECT_EQ(open(), kLocked);
}

TEST_F(DatabaseTest, StaysOutOfForkedChildren) {
  std::shared_ptr<DatabaseCore> database = builder_.create();
  const std::string copy = folder_ / "copy";
  const std::function<void()> calls[] = {
      [&] { database->begin_read(); },
      [&] { database->begin_write(); },
      [&] { database->effective_cancel_token(); },
      [&] { database->set_default_cancel(nullptr); },
      [&] { database->keys(); },
      [&] { database->attachments(); },
      [&] { database->verify_passphrase("old"); },
      [&] { database->change_passphrase("old", "new"); },
      [&] { database->export_key_backup("old", "backup", copy); },
      [&] { database->record("nothing", AuditEventKind::IntegrityCheckPerformed); },
      [&] { database->audit_report(); },
  };
  const std::string files = keep_files("files");
  const std::string refusals = in_child([&] {
    std::string text;
    for (const auto& call : calls) text += failure_of(call) == kLocked ? '+' : '-';
    database.reset();
    return text;
  });
  EXPECT_EQ(refusals, std::string(std::size(calls), '+'));
  for (const auto& file : fs::directory_iterator(folder_ / "live"))
    EXPECT_EQ(read_file(file.path()), read_file(files / file.path().filename())) << file;
  EXPECT_FALSE(fs::exists(copy));
  EXPECT_EQ(failure_of([&] { builder_.open(); }), kLocked);
  EXPECT_EQ(events(*database).size(), 1);
}

TEST_F(DatabaseTest, RefusesLeftovers) {
  const std::string audit_log = builder_.path + ".vorlane-audit";
  const struct {
    std::string label, path;
  } cases[] = {
      {"key file", key_path()},
      {"region key store", builder_.path + ".vorlane-regions"},
      {"atom key store", builder_.path + ".vorlane-atomkeys"},
      {"audit log", audit_log},
      {"audit rotation journal", audit_log + ".rotation-work"},
      {"audit upgrade image", audit_log + ".upgrade"},
  };
  for (const auto& [label, path] : cases) {
    write_file(path, "of another database");
    EXPECT_EQ(failure_of([&] { builder_.create(); }),
              "I/O error: " + label + " already exists at " + path +
                  ", but its database does not. It belongs to a database that was deleted without it; "
                  "move it aside to create a new one here.");
    EXPECT_TRUE(fs::remove(path));
  }
  write_file(audit_log + ".2", "");
  EXPECT_EQ(
      failure_of([&] { builder_.create(); }),
      "I/O error: cannot create a new audit log while retained or malformed rotated generations remain");
  fs::remove(audit_log + ".2");

  builder_.create();
  const std::string database = read_file(builder_.path);
  EXPECT_EQ(failure_of([&] { builder_.create(); }), "I/O error: File exists (os error 17): " + builder_.path);
  EXPECT_EQ(read_file(builder_.path), database);
}

TEST_F(DatabaseTest, LeavesNothingOfAFailedCreation) {
  bool failed = true;
  for (int n = 0; failed; ++n) {
    std::string failure;
    {
      const FailingCall fault(n);
      failure = failure_of([&] { builder_.create(); });
      failed = FailingCall::happened();
    }
    if (!failure.empty()) {
      EXPECT_TRUE(fs::is_empty(folder_ / "live")) << "call " << n << ": " << failure;
    }
    for (const auto& file : fs::directory_iterator(folder_ / "live")) fs::remove(file);
  }
}

TEST_F(DatabaseTest, SurvivesALossOfPowerOnceCreated) {
  for (const Loss& loss : kEveryLoss) {
    for (const auto& file : fs::directory_iterator(folder_ / "live")) fs::remove(file);
    std::shared_ptr<DatabaseCore> database;
    {
      const PowerCut cut(INT_MAX, loss);
      database = builder_.create();
    }
    database.reset();
    EXPECT_EQ(failure_of([&] { builder_.open(); }), "");
  }
}

TEST_F(DatabaseTest, IsThereOrCanBeCreatedAfterAKill) {
  const auto clear = [&] {
    for (const auto& file : fs::directory_iterator(folder_ / "live")) fs::remove(file);
  };
  const auto inspect = [&] {
    EXPECT_EQ(failure_of([&] { fs::exists(builder_.path) ? builder_.open() : builder_.create(); }), "");
  };
  for_each_power_cut(clear, [&] { failure_of([&] { builder_.create(); }); }, inspect, {Loss()});
}

class DatabaseOfAMinuteTest : public DatabaseTest {
 protected:
  DatabaseOfAMinuteTest() {
    builder_.region_keys = true;
    builder_.key_path = folder_ / "keys/data.keys";
    clear();
  }

  void clear() {
    for (const char* name : {"live", "keys"}) {
      fs::remove_all(folder_ / name);
      fs::create_directory(folder_ / name);
    }
  }

  void store(int64_t number) {
    const auto database = builder_.open_or_create();
    compare_keys(database->keys());
    database->keys().reserve_region_key(number, Key32());
    database->keys().reserve_atom_key(number, WrappedKey());
    commit_number(*database, number);
  }

  static void commit_number(DatabaseCore& database, int64_t number) {
    auto txn = database.begin_write();
    txn->insert(txn->default_table(), "number", std::to_string(number));
    commit(std::move(txn));
  }

  void expect_last(int64_t number, int64_t owner) {
    const auto database = builder_.open();
    EXPECT_EQ(owners_of(database->keys().scan_region_slots()).back(), owner);
    EXPECT_EQ(owners_of(database->keys().scan_atom_slots()).back(), owner);
    const auto txn = database->begin_read();
    std::string found;
    EXPECT_TRUE(txn->get(txn->default_tree(), "number", found));
    EXPECT_EQ(found, std::to_string(number));
  }
};

// A process ends anywhere in its first minute with a database, the next one stores something, and then the
// power goes.
TEST_F(DatabaseOfAMinuteTest, KeepsWhatFollowsAKill) {
  bool was_killed = true;
  for (int n = 0; was_killed; ++n) {
    SCOPED_TRACE(n);
    clear();
    {
      const PowerCut cut(n, {.contents = true, .directories = true});
      failure_of([&] { store(1); });
      was_killed = PowerCut::happened();
      PowerCut::go_on();
      ASSERT_EQ(failure_of([&] { store(2); }), "");
    }
    expect_last(2, 2);
  }
}

// Somebody copies the files of a backup to their places, goes on with them, and then the power goes.
TEST_F(DatabaseOfAMinuteTest, KeepsWhatFollowsARestore) {
  store(1);
  std::map<std::string, std::string> backup;
  for (const auto& entry : fs::recursive_directory_iterator(folder_ / ""))
    if (entry.is_regular_file()) backup[entry.path()] = read_file(entry.path());
  clear();
  {
    const PowerCut cut(INT_MAX, {.contents = true, .directories = true});
    for (const auto& [path, bytes] : backup) File::create(path, O_WRONLY, File::kForAll).write(bytes);
    commit_number(*builder_.open(), 2);
  }
  expect_last(2, 1);
}

// A disk that is full may have lost a part of them, as one that fails. A file system that cannot flush has
// not.
TEST_F(DatabaseTest, IsOpenedOnlyUponFlushedFiles) {
  create_quick();
  const auto count_openings_despite = [&](int error) {
    int count = 0;
    bool failed = true;
    for (int n = 0; failed; ++n) {
      const FailingCall fault(n, error);
      count += failure_of([&] { builder_.open(); }).empty();
      failed = FailingCall::happened();
    }
    return count;
  };
  const int openings = count_openings_despite(EIO);
  EXPECT_EQ(count_openings_despite(ENOSPC), openings);
  EXPECT_EQ(count_openings_despite(EDQUOT), openings);
  EXPECT_GT(count_openings_despite(EINVAL), openings);
}

TEST_F(DatabaseTest, TwoProcessesMayCreateItAtOnce) {
  for (int round = 0; round < 5; ++round) {
    const pid_t child = fork();
    const std::string failure = failure_of([&] { builder_.open_or_create(); });
    const bool is_told_right = failure.empty() || failure == kLocked;
    EXPECT_TRUE(is_told_right) << failure;
    if (child == 0) _exit(is_told_right ? failure.empty() : 2);
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_NE(WEXITSTATUS(status), 2);
    EXPECT_TRUE(failure.empty() || WEXITSTATUS(status) == 1);
    EXPECT_EQ(failure_of([&] { builder_.open(); }), "");
    for (const auto& file : fs::directory_iterator(folder_ / "live")) fs::remove(file);
  }
}

TEST_F(DatabaseTest, StartsAnAuditLogThatWasDeleted) {
  builder_.create();
  fs::remove(audit_log_path(builder_.path));
  EXPECT_EQ(events(*builder_.open()), (Events{"Database opened"}));
}

TEST_F(DatabaseTest, GivesTransactionsTheFlagInForce) {
  builder_.path.clear();
  const auto first = builder_.create_in_memory(), second = builder_.create_in_memory();
  const auto by_default = std::make_shared<CancelFlag>(), outer = std::make_shared<CancelFlag>(),
             inner = std::make_shared<CancelFlag>();
  const auto flag = [](DatabaseCore& database) {
    EXPECT_EQ(database.begin_write()->limits.cancel, database.begin_read()->limits.cancel);
    return database.begin_read()->limits.cancel;
  };

  const auto early = first->begin_read();
  first->set_default_cancel(by_default);
  EXPECT_EQ(early->limits.cancel, nullptr);
  EXPECT_EQ(flag(*first), by_default);
  {
    const WorkScope first_scope(*first, {.cancel = outer}), second_scope(*second, {.cancel = outer});
    EXPECT_EQ(flag(*second), outer);
    {
      const auto budget = std::make_shared<ReadBudget>(1, 1);
      const WorkScope of_all({.budget = budget}), nested(*first, {.cancel = inner});
      EXPECT_EQ(first->begin_read()->limits.budget, budget);
      EXPECT_EQ(flag(*first), inner);
      EXPECT_EQ(flag(*second), outer);
    }
    EXPECT_EQ(flag(*first), outer);
    std::thread([&] { EXPECT_EQ(flag(*first), by_default); }).join();
  }
  EXPECT_EQ(flag(*second), nullptr);
  first->set_default_cancel(nullptr);
  EXPECT_EQ(flag(*first), nullptr);
}

}  // namespace
}  // namespace vorlane
