#include "core/audit/log.h"

#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <functional>

#include "core/audit/audit_log_test.h"
#include "support/failure.h"
#include "support/faults.h"
#include "support/refused_allocation.h"

namespace vorlane {
namespace {

namespace fs = std::filesystem;

TEST_F(AuditLogTest, RotatesFullSegments) {
  settings_.max_rotated_files = 2;
  append(2);
  EXPECT_EQ(history(), "0[1..2]");
  append(2);
  EXPECT_EQ(history(), "0[4..4] 1[1..3]");
  append(6);
  EXPECT_EQ(history(), "0[10..10] 1[7..9] 2[4..6]");
  settings_.max_rotated_files = 1;
  append(3);
  EXPECT_EQ(history(), "0[13..13] 1[10..12]");
}

TEST_F(AuditLogTest, GoesAgainUnlessItIsKept) {
  {
    const auto log = open();
    for (int i = 0; i < 5; ++i) log->append(AuditEventKind::DatabaseCreated);
    EXPECT_EQ(history(), "0[4..5] 1[1..3]");
  }
  EXPECT_TRUE(fs::is_empty(folder_ / "live"));
}

// Its file would keep everybody from making the database again.
TEST_F(AuditLogTest, LeavesNoFileWithoutMemoryForItsWriter) {
  const RefusedAllocation writer(sizeof(AuditLog));
  EXPECT_THROW(open(), std::bad_alloc);
  EXPECT_TRUE(fs::is_empty(folder_ / "live"));
}

TEST_F(AuditLogTest, GoesAgainWhereNoFileCanBeOpened) {
  auto log = open();
  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  const rlimit none{0, usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  log.reset();
  setrlimit(RLIMIT_NOFILE, &usual);
  EXPECT_TRUE(fs::is_empty(folder_ / "live"));
}

TEST_F(AuditLogTest, UpgradesItsLiveSegment) {
  begin_log(1, 5);
  EXPECT_EQ(failure_of([&] { open(2); }),
            "I/O error: audit-log downgrade detected: this database requires a v2 audit header");
  const auto log = open();
  EXPECT_TRUE(log->upgrade());
  EXPECT_FALSE(log->upgrade());
  for (int i = 0; i < 3; ++i) log->append(AuditEventKind::DatabaseClosed);
  EXPECT_EQ(history(), "0[7..8] 1[4..6] 2[1..3]");
  EXPECT_NO_THROW(open(2));
}

// What a crash left of an entry goes; what can be no such thing stays, and verification tells.
TEST_F(AuditLogTest, CutsATornEntry) {
  append(2);
  const std::string intact = read_file(path_);
  const std::string last = intact.substr(intact.size() - AuditEntry::kOverhead);
  const struct {
    std::string bytes;
    const char* history;
  } cases[] = {
      {intact + last.substr(0, 1), "0[1..3]"},
      {intact + last.substr(0, 59), "0[1..3]"},
      {intact + last.substr(0, 50) + std::string(10, '\0'), "0[1..3]"},
      {intact + std::string(100, '\0'), "0[1..3]"},
      {intact + last.substr(0, 2) + std::string(2, '\0') + last.substr(4), "0[1..3]"},
      {intact.substr(0, intact.size() - 1), "0[1..2]"},
      {intact + "garbage", "0[1..2]!3"},
      {intact.substr(0, intact.size() - 10) + std::string(10, '\0'), "0[1..1]!2"},  // it was whole once
      {intact + last.substr(0, 59) + "x", "0[3..3] 1[1..2]!2"},  // whole, but its tag is wrong
  };
  for (const auto& [bytes, after] : cases) {
    write_file(path_, bytes);
    append(1);
    EXPECT_EQ(history(), after);
  }
}

TEST_F(AuditLogTest, RefusesWhatItMustNotContinue) {
  append(4);
  const std::string intact = keep_files("intact");
  const std::string older = audit_generation_path(path_, 1);
  const std::string work = rotation_work_dir_path(path_);
  const auto write_record = [&](const char* name, std::string_view marker, uint64_t id) {
    write_file(work + "/" + name, RotationRecord{id, 0, 3, {0}}.encode(marker, key_));
  };
  const struct {
    std::function<void()> damage;
    std::string message;
  } cases[] = {
      {[&] { write_file(path_, "x"); }, "I/O error: audit file is shorter than its header"},
      {[&] { write_file(path_, std::string(64, 'x')); },
       "invalid magic number: expected 0x41554454, found 0x78787878"},
      {[&] { fs::remove(path_); },
       "I/O error: cannot create a new audit log while retained or malformed rotated generations remain"},
      {[&] {
         fs::remove(path_);
         write_file(audit_upgrade_image_path(path_), "");
       },
       "I/O error: an incomplete audit upgrade exists beside the new audit path"},
      {[&] {
         fs::resize_file(path_, AuditHeader::kSize);
         fs::resize_file(older, AuditHeader::kSize + AuditEntry::kOverhead);
       },
       "I/O error: audit predecessor seed does not match the older segment tip"},
      {[&] {
         fs::resize_file(path_, AuditHeader::kSize);
         std::string bytes = read_file(older);
         bytes[70] ^= 1;
         write_file(older, bytes);
       },
       "I/O error: cannot resume sequence from an invalid audit predecessor"},
      {[&] {
         fs::resize_file(path_, AuditHeader::kSize);
         fs::rename(older, audit_generation_path(path_, 2));
       },
       "I/O error: audit generations are missing, malformed, or non-contiguous"},
      {[&] { fs::create_directory_symlink(folder_ / "intact", work); },
       "I/O error: audit rotation work path is not a directory"},
      {[&] {
         fs::create_directory(work);
         write_file(work + "/other", "");
       },
       "I/O error: unexpected audit rotation artifact: " + work + "/other"},
      {[&] {
         fs::create_directory(work);
         write_record("prepared", RotationRecord::kPrepared, 1);
         write_record("committed", RotationRecord::kCommitted, 2);
       },
       "I/O error: audit rotation prepared and committed records disagree"},
      {[&] {
         fs::create_directory(work);
         write_record("committed", RotationRecord::kPrepared, 1);
       },
       "I/O error: audit rotation record has invalid magic"},
      {[&] { settings_.max_rotated_files = 0; }, "I/O error: audit max_rotated_files must be at least 1"},
  };
  for (const auto& [damage, message] : cases) {
    set_files(intact);
    damage();
    EXPECT_EQ(failure_of([&] { open(); }), message);
    EXPECT_EQ(failure_of([&] { open(); }), message) << "the first try changed something";
  }
}

TEST_F(AuditLogTest, AddsNothingToASavedLogThatWasCopiedOverIt) {
  append(2);
  const std::string saved = read_file(path_);
  const auto log = open();
  log->append(AuditEventKind::DatabaseOpened);
  write_file(path_, saved);
  EXPECT_EQ(failure_of([&] { log->append(AuditEventKind::DatabaseClosed); }),
            "I/O error: the audit log was changed while the database was open");
  EXPECT_EQ(history(), "0[1..2]");
  append(1);
  EXPECT_EQ(history(), "0[1..3]");
}

// Whichever call fails, an append takes effect as a whole or not at all, and the next start finds a sound
// log.
TEST_F(AuditLogTest, SurvivesFailingCalls) {
  for (int n = 0;; ++n) {
    SCOPED_TRACE(n);
    begin_log(2, 2);
    uint64_t written = 2;
    bool failed = false;
    {
      const auto log = open();
      const FailingCall failing(n);
      for (int i = 0; i < 5; ++i) {
        if (failure_of([&] { log->append(AuditEventKind::DatabaseClosed); }).empty())
          ++written;
        else
          failed = true;
      }
      if (!FailingCall::happened()) break;
    }
    append(1);
    const std::string found = history();
    EXPECT_TRUE(found.starts_with(fmt::format("0[{}..{}]", written / 3 * 3 + 1, written + 1))) << found;
    EXPECT_EQ(found.find('!'), std::string::npos) << found;
    EXPECT_TRUE(failed || written == 7);
  }
}

// Root or a member of the group is stopped while he rotates the log of somebody else, who goes on.
TEST_F(AuditLogTest, IsOpenToItsOwnerWhoeverIsStopped) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can become somebody else";
  constexpr uid_t kOwner = 4711, kMember = 4712;
  constexpr gid_t kGroup = 4713;
  fs::permissions(folder_ / "", fs::perms(0711));
  const auto run_as = [](uid_t user, gid_t group, const std::function<void()>& run) {
    ASSERT_EQ(setegid(group) + seteuid(user), 0);
    const mode_t usual = umask(0077);
    run();
    umask(usual);
    ASSERT_EQ(seteuid(0) + setegid(0), 0);
  };
  for (const auto& [stopped, group] : {std::pair(uid_t{0}, gid_t{kOwner}), {kMember, kGroup}}) {
    bool is_stopped = true;
    for (int n = 0; is_stopped; ++n) {
      SCOPED_TRACE(testing::Message() << "user " << stopped << " at call " << n);
      begin_log(2, 3);
      for (const std::string& path : {folder_ / "live", path_}) {
        ASSERT_EQ(chown(path.c_str(), kOwner, group), 0);
        fs::permissions(path, fs::perms(0770));
      }
      run_as(stopped, stopped == 0 ? 0 : kGroup, [&] {
        const auto log = open();
        log->keep();
        const PowerCut cut(n, {});
        failure_of([&] { log->append(AuditEventKind::DatabaseClosed); });
        is_stopped = PowerCut::happened();
      });
      run_as(kOwner, group, [&] { EXPECT_EQ(failure_of([&] { append(1); }), ""); });
      EXPECT_EQ(history().find('!'), std::string::npos) << history();
    }
  }
}

TEST_F(AuditLogTest, StopsWhenItsStateIsUncertain) {
  const auto log = open();
  log->keep();
  {
    const PowerCut cut(0, {});
    EXPECT_EQ(failure_of([&] { log->append(AuditEventKind::DatabaseClosed); }),
              "I/O error: audit append failed (Input/output error (os error 5)); rollback also failed "
              "(Input/output error "
              "(os error 5))");
  }
  EXPECT_EQ(
      failure_of([&] { log->append(AuditEventKind::DatabaseClosed); }),
      "I/O error: audit writer is unavailable after an incomplete append or rotation; reopen the database");
  EXPECT_EQ(failure_of([&] { log->upgrade(); }),
            "I/O error: audit writer is unavailable; reopen the database before upgrading");
  append(1);
  EXPECT_EQ(history(), "0[1..1]");
}

// A log is found as it was before, during or after what the power cut met; an entry is there if its append
// had returned; and the log goes on.
TEST_F(AuditLogTest, SurvivesPowerCuts) {
  settings_.max_rotated_files = 2;
  const auto append_one = [](AuditLog& log) { log.append(AuditEventKind::BackupCreated); };
  const auto upgrade = [](AuditLog& log) { log.upgrade(); };
  const struct {
    uint32_t version;
    int entries;
    std::function<void(AuditLog&)> run;
    std::vector<std::string> states;  // the last is that of success
  } cases[] = {
      {2, 0, append_one, {"0[]", "0[1..1]"}},
      {2, 2, append_one, {"0[1..2]", "0[1..3]"}},
      {2, 3, append_one, {"0[1..3]", "0[] 1[1..3]", "0[4..4] 1[1..3]"}},
      {2, 9, append_one, {"0[7..9] 1[4..6] 2[1..3]", "0[] 1[7..9] 2[4..6]", "0[10..10] 1[7..9] 2[4..6]"}},
      {1, 6, append_one, {"0[4..6] 1[1..3]", "0[] 1[4..6] 2[1..3]", "0[7..7] 1[4..6] 2[1..3]"}},
      {1, 5, upgrade, {"0[4..5] 1[1..3]"}},
  };
  for (const auto& [version, entries, run, states] : cases) {
    SCOPED_TRACE(testing::Message() << "version " << version << ", " << entries << " entries");
    begin_log(version, entries);
    const std::string before = keep_files("before");
    bool done = false;
    const auto run_once = [&, &run = run] {
      done = false;
      try {
        const auto log = open();
        log->keep();
        run(*log);
        done = true;
      } catch (const StorageError&) {
      }
    };
    const auto inspect = [&, &states = states] {
      open()->keep();
      const std::string found = history();
      EXPECT_TRUE(done ? found == states.back() : std::ranges::count(states, found) == 1) << found;
      append(1);
      EXPECT_EQ(history().find('!'), std::string::npos) << history();
    };
    for_each_power_cut([&] { set_files(before); }, run_once, inspect);
  }
}

// The power goes again while the next start repairs what the first cut left.
TEST_F(AuditLogTest, SurvivesPowerCutsOfTheRepair) {
  settings_.max_rotated_files = 2;
  begin_log(2, 9);
  const std::string before = keep_files("before");
  const auto run = [&](const std::function<void()>& step) {
    try {
      step();
    } catch (const StorageError&) {
    }
  };
  const auto inspect = [&] {
    open();
    const std::string found = history();
    EXPECT_TRUE(found == "0[7..9] 1[4..6] 2[1..3]" || found == "0[] 1[7..9] 2[4..6]" ||
                found == "0[10..10] 1[7..9] 2[4..6]")
        << found;
  };
  const std::vector<Loss> nothing = {{}};
  for_each_power_cut([&] { set_files(before); }, [&] { run([&] { append(1); }); },
                     [&] {
                       const std::string cut = keep_files("cut");
                       for_each_power_cut([&] { set_files(cut); }, [&] { run([&] { open(); }); }, inspect,
                                          nothing);
                     },
                     nothing);
}

}  // namespace
}  // namespace vorlane
