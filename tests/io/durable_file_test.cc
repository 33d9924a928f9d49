#include "io/durable_file.h"

#include <grp.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <functional>

#include "support/failure.h"
#include "support/faults.h"
#include "support/refused_allocation.h"
#include "support/temporary_folder.h"

namespace vorlane {
namespace {

namespace fs = std::filesystem;

// Whichever of its steps fails, a reader finds the old or the new contents and nothing else beside them.
TEST(DurableFile, IsReplacedWholeOrNotAtAll) {
  const TemporaryFolder folder;
  const std::string path = folder / "keys";
  bool replaced_in_doubt = false;
  for (int step = 0;; ++step) {
    write_file(path, "old");
    fs::permissions(path, fs::perms(0600));
    std::optional<IoError> doubt;
    bool failed = false;
    {
      const FailingCall failing(step);
      try {
        doubt = atomic_write_file(path, "new contents");
      } catch (const StorageError& error) {
        EXPECT_STREQ(error.what(), "I/O error: Input/output error (os error 5)");
        failed = true;
      }
      if (!FailingCall::happened()) break;
    }
    EXPECT_NE(failed, doubt.has_value());
    EXPECT_EQ(read_file(path), failed ? "old" : "new contents");
    EXPECT_EQ(folder.count_files(), 1);
    replaced_in_doubt |= doubt.has_value();
  }
  EXPECT_TRUE(replaced_in_doubt);
  EXPECT_EQ(read_file(path), "new contents");
  EXPECT_EQ(fs::status(path).permissions(), fs::perms(0600));
}

// Memory runs short behind the replacement, when the folder is to be flushed.
TEST(DurableFile, IsKnownToBeReplacedWithoutMemoryToFlushIt) {
  const TemporaryFolder outer;
  const std::string folder = outer / std::string(200, 'f');  // no other allocation is as long as its name
  fs::create_directory(folder);
  const std::string path = folder + "/keys";
  write_file(path, "old");
  std::optional<IoError> doubt;
  {
    const RefusedAllocation name_of_folder(folder.size() + 1);
    doubt = atomic_write_file(path, "new contents");
  }
  ASSERT_TRUE(doubt);
  EXPECT_EQ(doubt->code, ENOMEM);
  EXPECT_EQ(read_file(path), "new contents");
}

TEST(DurableFile, IsOldOrNewAfterAPowerCut) {
  const TemporaryFolder folder;
  const std::string path = folder / "keys";
  bool done = false;
  const auto replace = [&] {
    done = false;
    try {
      done = !atomic_write_file(path, "new contents");
    } catch (const StorageError&) {
    }
  };
  for_each_power_cut([&] { write_file(path, "old"); }, replace,
                     [&] {
                       const std::string found = read_file(path);
                       EXPECT_TRUE(found == "new contents" || (found == "old" && !done)) << found;
                     });
  EXPECT_TRUE(done);
}

TEST(DurableFile, IsCreatedWholeOrNotAtAll) {
  const TemporaryFolder folder;
  const std::string made = folder / "made";
  const auto create = [&] { create_file_durable(made, "contents"); };
  for (int step = 0;; ++step) {
    const FailingCall failing(step);
    try {
      create();
      break;
    } catch (const StorageError&) {
      EXPECT_FALSE(path_exists(made));
    }
  }
  EXPECT_EQ(fs::file_size(made), 8);
  EXPECT_THROW(create(), StorageError);
  EXPECT_EQ(fs::file_size(made), 8);
}

// The power goes right after the new file was created: what is left shows who could have opened it then.
TEST(DurableFile, BeginsAsPrivateAsWhatItReplaces) {
  const TemporaryFolder folder;
  write_file(folder / "keys", "old");
  fs::permissions(folder / "keys", fs::perms(0600));
  {
    const PowerCut cut(1, {});
    EXPECT_THROW((void)atomic_write_file(folder / "keys", "new"), StorageError);
  }
  EXPECT_EQ(folder.count_files(), 2);
  for (const auto& file : fs::directory_iterator(folder / ""))
    EXPECT_EQ(file.status().permissions(), fs::perms(0600));
}

// The new contents may be more secret than the old ones, or the old ones than the new.
TEST(DurableFile, IsOpenOnlyToThoseWhoMightReadBoth) {
  const TemporaryFolder folder;
  const std::string path = folder / "keys";
  const gid_t own = getegid(), other = own + 1;
  const struct {
    mode_t old;
    FileRights rights;
    mode_t expected;
  } cases[] = {
      {0644, {0600, geteuid(), own}, 0600},   {0600, {0644, geteuid(), own}, 0600},
      {0664, {0640, geteuid(), own}, 0660},   {0640, {0660, geteuid(), own}, 0640},
      {0660, {0640, geteuid(), other}, 0600}, {0640, {0644, geteuid(), other}, 0640},
      {0644, File::kForOwner, 0600},          {0640, File::kForAll, 0640},
  };
  for (const auto& [old, rights, expected] : cases) {
    write_file(path, "old");
    fs::permissions(path, fs::perms(old));
    EXPECT_FALSE(atomic_write_file(path, "new", rights));
    EXPECT_EQ(fs::status(path).permissions(), fs::perms(expected)) << "from " << old;
    fs::remove(path);
  }
}

// What a killed process leaves of the question is not there for others to write to.
TEST(DurableFile, LearnsTheMaskWithoutTouchingTheDestination) {
  const TemporaryFolder folder;
  write_file(folder / "keys", "");
  fs::permissions(folder / "keys", fs::perms(0664));
  const auto ask = [&] { return rights_taken_from(folder / "keys", folder / "copy").permissions; };
  const mode_t usual = umask(0027);
  EXPECT_EQ(ask(), 0640);
  umask(usual);
  EXPECT_EQ(folder.count_files(), 1);
  {
    const PowerCut cut(1, {});
    EXPECT_EQ(ask(), 0600);
  }
  EXPECT_FALSE(path_exists(folder / "copy"));
}

// Somebody else who may write there replaces it. He gives it to the same group if he belongs to that. If not,
// what that group may do is nothing for his own.
TEST(DurableFile, StaysWithItsGroup) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can become somebody else";
  constexpr uid_t kOwner = 4711, kOther = 4712;
  constexpr gid_t kGroup = 4713, kOtherGroup = 4714;
  const TemporaryFolder folder;
  const std::string path = folder / "keys";
  fs::permissions(folder / "", fs::perms(0777));
  for (const bool is_member : {true, false}) {
    write_file(path, "old");
    ASSERT_EQ(chown(path.c_str(), kOwner, kGroup), 0);
    fs::permissions(path, fs::perms(0660));
    ASSERT_EQ(setgroups(is_member, &kGroup) + setegid(kOtherGroup) + seteuid(kOther), 0);
    const std::string failure = failure_of([&] { EXPECT_FALSE(atomic_write_file(path, "new")); });
    ASSERT_EQ(seteuid(0) + setegid(0) + setgroups(0, nullptr), 0);
    EXPECT_EQ(failure, "");
    struct stat status;
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_gid, is_member ? kGroup : kOtherGroup);
    EXPECT_EQ(status.st_mode & 0777, is_member ? 0660 : 0600);
  }
}

// Many shared folders and USB disks have no permissions of their own, and some cannot flush a directory.
TEST(DurableFile, IsReplacedOnDisksThatCanDoLess) {
  const TemporaryFolder folder;
  const std::string path = folder / "keys";
  constexpr int kSetPermissions = 1, kFlushDirectory = 5;
  for (const auto& [step, refusal] : {std::pair(kSetPermissions, EPERM), {kFlushDirectory, EINVAL}}) {
    write_file(path, "old");
    const FailingCall failing(step, refusal);
    EXPECT_FALSE(atomic_write_file(path, "new"));
    EXPECT_TRUE(FailingCall::happened());
    EXPECT_EQ(read_file(path), "new");
  }
}

TEST(DurableFile, ChangesInPlace) {
  const TemporaryFolder folder;
  const std::string path = folder / "store";
  rewrite_file_durable(path, "a longer text");
  rewrite_file_durable(path, "0123");
  append_file_durable(path, "4567");
  write_at_path_durable(path, 2, "xy");
  EXPECT_EQ(read_file(path), "01xy4567");
  set_file_len_durable(path, 3);
  EXPECT_EQ(read_file(path), "01x");
}

TEST(DurableFile, RefusesWhatIsNoRegularFile) {
  const TemporaryFolder folder;
  const std::string directory = folder / "directory", link = folder / "link", missing = folder / "missing";
  fs::create_directory(directory);
  fs::create_symlink(missing, link);
  EXPECT_TRUE(path_exists(link));
  EXPECT_FALSE(path_exists(missing));
  EXPECT_FALSE(find_regular_file(missing, Access::Read));

  const std::string not_regular = " is not a regular file";
  const struct {
    std::function<void()> run;
    std::string message;
  } cases[] = {
      {[&] { (void)atomic_write_file(directory, "x"); }, directory + not_regular},
      {[&] { (void)atomic_write_file(link, "x"); }, link + not_regular},
      {[&] { open_regular_file(directory, Access::Read); }, directory + not_regular},
      {[&] { open_regular_file(link, Access::Read); }, "Too many levels of symbolic links (os error 40)"},
      {[&] { open_regular_file(missing, Access::Read); },
       "No such file or directory (os error 2): " + missing},
      {[&] { append_file_durable(missing, "x"); }, "No such file or directory (os error 2): " + missing},
      {[&] {
         const FailingCall on_read_only_disk(0, EROFS);
         create_file_durable(missing, "x");
       },
       "Read-only file system (os error 30): " + missing},
      {[&] { path_exists(std::string("a\0b", 3)); }, "file name contained an unexpected NUL byte"},
  };
  for (const auto& [run, message] : cases) {
    try {
      run();
      ADD_FAILURE() << "expected: " << message;
    } catch (const StorageError& error) {
      EXPECT_EQ(error.io_error().message(), message);
    }
  }
  EXPECT_EQ(folder.count_files(), 2);
}

// Names that a crashed process left behind cost attempts, and only so many in one call.
TEST(DurableFile, PassesOverTakenTemporaryNames) {
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  for (int i = 0; i < 3000; ++i)
    write_file(path + ".tmp." + std::to_string(getpid()) + "." + std::to_string(i), "");
  EXPECT_THROW((void)atomic_write_file(path, "x"), StorageError);
  while (!path_exists(path)) {
    try {
      EXPECT_FALSE(atomic_write_file(path, "x"));
    } catch (const StorageError& error) {
      EXPECT_EQ(error.io_error().text, "could not reserve a unique atomic-write temporary path");
    }
  }
  EXPECT_EQ(folder.count_files(), 3001);
}

}  // namespace
}  // namespace vorlane
