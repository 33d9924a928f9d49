#include "io/page_io.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <memory>

#include "base/storage_error.h"
#include "io/file_io.h"
#include "io/memory_io.h"
#include "support/faults.h"
#include "support/temporary_folder.h"

namespace vorlane {
namespace {

std::string read(PageIo& io, uint64_t offset, size_t size) {
  std::string bytes(size, '?');
  io.read_at(offset, bytes);
  return bytes;
}

template <class Operation>
std::string error_of(Operation operation) {
  try {
    operation();
    return "none";
  } catch (const StorageError& error) {
    return error.what();
  }
}

LockedFile open_locked(const std::string& path) { return LockedFile(File::open(path, O_RDWR | O_CREAT)); }

class PageIoTest : public testing::TestWithParam<const char*> {
 protected:
  PageIoTest() {
    if (in_memory())
      io_ = std::make_unique<MemoryIo>();
    else
      io_ = std::make_unique<FileIo>(open_locked(folder_ / "database"));
    io_->set_len(0);
  }

  bool in_memory() const { return GetParam() == std::string("memory"); }

  const TemporaryFolder folder_;
  std::unique_ptr<PageIo> io_;
};

TEST_P(PageIoTest, IsOneRunOfBytes) {
  io_->write_at(512, "page");
  EXPECT_EQ(io_->file_size(), 516);
  EXPECT_EQ(read(*io_, 510, 6), std::string("\0\0page", 6));

  const std::string buffer = "abcdef";
  const std::string_view all = buffer;
  io_->write_all(std::vector<FileWrite>{
      {0, all.substr(0, 2)}, {2, all.substr(2, 2)}, {10, all.substr(4)}, {1, "z"}, {600, ""}});
  EXPECT_EQ(read(*io_, 0, 12), std::string("azcd\0\0\0\0\0\0ef", 12));

  io_->set_len(3);
  io_->set_len(5);
  EXPECT_EQ(read(*io_, 0, 5), std::string("azc\0\0", 5));
  io_->sync();
}

TEST_P(PageIoTest, RefusesWhatLiesOutside) {
  io_->set_len(100);
  const std::string range = "I/O error: I/O range exceeds the addressable byte range";
  const std::string end = std::string("I/O error: read past end of ") + (in_memory() ? "memory" : "mapping");
  const uint64_t largest = INT64_MAX;
  EXPECT_EQ(error_of([&] { read(*io_, 99, 2); }), end);
  EXPECT_EQ(error_of([&] { read(*io_, largest - 2, 2); }), end);
  EXPECT_EQ(error_of([&] { read(*io_, largest - 1, 2); }), range);
  EXPECT_EQ(error_of([&] { read(*io_, UINT64_MAX - 7, 16); }), range);
  EXPECT_EQ(error_of([&] { io_->write_at(largest, "x"); }), range);
  EXPECT_EQ(error_of([&] { io_->set_len(largest + 1); }), range);
  EXPECT_EQ(io_->file_size(), 100);
}

TEST_P(PageIoTest, ServesOnlyTheProcessThatOpenedIt) {
  io_->write_at(0, "x");
  const pid_t child = fork();
  if (child == 0) {
    const std::string locked = StorageError(StorageError::DatabaseLocked).what();
    const bool refused =
        error_of([&] { read(*io_, 0, 1); }) == locked && error_of([&] { io_->write_at(0, "y"); }) == locked;
    io_.reset();
    _exit(refused ? 0 : 1);
  }
  int status = 0;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(read(*io_, 0, 1), "x");
}

INSTANTIATE_TEST_SUITE_P(, PageIoTest, testing::Values("memory", "file"),
                         [](const auto& instance) { return std::string(instance.param); });

TEST(PageIo, GrowsInSteps) {
  constexpr uint64_t kMiB = 1 << 20;
  const struct {
    uint64_t length, page_end, expected;
  } cases[] = {
      {3 * kMiB, 3 * kMiB, 3 * kMiB},
      {3 * kMiB, 3 * kMiB + 100, 4 * kMiB},
      {5 * kMiB, 5 * kMiB + 1, 9 * kMiB},
      {70 * kMiB, 70 * kMiB + 1, 86 * kMiB},
      {2048 * kMiB, 2048 * kMiB + 1, 2048 * kMiB + 21474836},
      {0, 2 * kMiB, 2 * kMiB},
  };
  const TemporaryFolder folder;
  FileIo io(open_locked(folder / "database"));
  for (const auto& [length, page_end, expected] : cases) {
    io.set_len(length);
    ensure_file_len(io, page_end - kSealedPageSize);
    EXPECT_EQ(io.file_size(), expected);
  }
}

TEST(FileIo, LocksAndReportsWhatTheSystemRefuses) {
  const TemporaryFolder folder;
  const std::string path = folder / "database";
  {
    FileIo io(open_locked(path));
    EXPECT_EQ(io.file_size(), 1 << 20);
    EXPECT_EQ(error_of([&] { open_locked(path); }), "database file is locked by another process");
    const std::string failure = "I/O error: Input/output error (os error 5)";
    for (const auto& operation : {+[](PageIo& io) { io.write_at(0, "x"); }, +[](PageIo& io) { io.sync(); },
                                  +[](PageIo& io) { io.set_len(2 << 20); }}) {
      const FailingCall failing(0);
      EXPECT_EQ(error_of([&] { operation(io); }), failure);
    }
    io.set_len(3 << 20);
  }
  EXPECT_EQ(FileIo(open_locked(path)).file_size(), 3 << 20);
}

}  // namespace
}  // namespace vorlane
