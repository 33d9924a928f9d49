#include "support/faults.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace vorlane {
namespace {

// The calls below go straight to the system, since the names of the C library are taken at the end of this
// file.

// An open file whose contents can be read and set, whatever happens to its name.
class HeldFile {
 public:
  explicit HeldFile(const std::string& path)
      : descriptor_(static_cast<int>(syscall(SYS_openat, AT_FDCWD, path.c_str(), O_RDWR | O_CLOEXEC, 0))) {}
  HeldFile(HeldFile&& other) noexcept : descriptor_(other.descriptor_) { other.descriptor_ = -1; }
  ~HeldFile() {
    if (descriptor_ >= 0) close(descriptor_);
  }

  std::string contents() const {
    struct stat status = {};
    fstat(descriptor_, &status);
    std::string bytes(static_cast<size_t>(status.st_size), '\0');
    EXPECT_EQ(syscall(SYS_pread64, descriptor_, bytes.data(), bytes.size(), 0), status.st_size);
    return bytes;
  }

  void set_contents(const std::string& bytes) const {
    syscall(SYS_ftruncate, descriptor_, 0);
    syscall(SYS_pwrite64, descriptor_, bytes.data(), bytes.size(), 0);
  }

 private:
  int descriptor_;
};

// What lies only in the memory of the machine, and how to take it back.
struct Unflushed {
  struct Contents {
    HeldFile file;
    std::string flushed;
  };

  std::map<ino_t, Contents> contents;
  std::vector<std::function<void()>> directories;  // the newest last
};

struct Faults {
  int calls_left = -1;  // until the one that fails; negative when none will
  int error = EIO;
  bool power_cut = false;
  bool power_is_off = false;
  Loss loss = {};
  Unflushed unflushed;
};

thread_local Faults faults;

std::mutex read_fault_mutex;
std::optional<ReadFault> read_fault;
bool a_read_failed = false;

bool read_fails(int file, uint64_t begin, uint64_t end) {
  const std::lock_guard lock(read_fault_mutex);
  if (!read_fault || end <= read_fault->begin || begin >= read_fault->end) return false;
  struct stat opened = {}, meant = {};
  fstat(file, &opened);
  if (stat(read_fault->path.c_str(), &meant) != 0 || opened.st_ino != meant.st_ino) return false;
  if (read_fault->after-- > 0 || read_fault->count-- <= 0) return false;
  return a_read_failed = true;
}

// Whether the next call fails.
bool fails() {
  const bool meets = faults.calls_left >= 0 && faults.calls_left-- == 0;
  if (meets && faults.power_cut) faults.power_is_off = true;
  if (!meets && !faults.power_is_off) return false;
  errno = faults.error;
  return true;
}

void remember_contents(int file) {
  if (!faults.power_cut) return;
  struct stat status = {};
  fstat(file, &status);
  if (!S_ISREG(status.st_mode) || faults.unflushed.contents.contains(status.st_ino)) return;
  HeldFile held("/proc/self/fd/" + std::to_string(file));
  std::string flushed = held.contents();
  faults.unflushed.contents.emplace(status.st_ino, Unflushed::Contents{std::move(held), std::move(flushed)});
}

void remember_entry(std::function<void()> take_back) {
  if (faults.power_cut) faults.unflushed.directories.push_back(std::move(take_back));
}

// Gives a file that is about to lose its name a way back.
std::function<void()> return_of(const std::string& path) {
  struct stat status;
  if (!faults.power_cut || lstat(path.c_str(), &status) != 0) return [] {};
  return [path, file = std::make_shared<HeldFile>(path)] {
    syscall(SYS_mknodat, AT_FDCWD, path.c_str(), S_IFREG | 0666, 0);
    HeldFile(path).set_contents(file->contents());
  };
}

long write_bytes(int file, std::string_view bytes, const std::function<long(std::string_view)>& write) {
  remember_contents(file);
  const bool was_off = faults.power_is_off;
  if (!fails()) return write(bytes);
  if (faults.power_is_off && !was_off && faults.loss.torn_write) write(bytes.substr(0, bytes.size() / 10));
  errno = faults.error;
  return -1;
}

// Without the real flush, which is slow and changes nothing that a test could see.
int flush(int file) {
  if (fails()) return -1;
  struct stat status = {};
  fstat(file, &status);
  if (S_ISDIR(status.st_mode)) faults.unflushed.directories.clear();
  faults.unflushed.contents.erase(status.st_ino);
  return 0;
}

}  // namespace

FailingCall::FailingCall(int n, int error) noexcept {
  faults.calls_left = n;
  faults.error = error;
}

FailingCall::~FailingCall() {
  faults.calls_left = -1;
  faults.error = EIO;
}

bool FailingCall::happened() noexcept { return faults.calls_left < 0; }

PowerCut::PowerCut(int n, Loss loss) {
  faults.calls_left = n;
  faults.power_cut = true;
  faults.loss = loss;
}

PowerCut::~PowerCut() {
  const Faults ended = std::exchange(faults, Faults());
  if (ended.loss.contents)
    for (const auto& [inode, contents] : ended.unflushed.contents)
      contents.file.set_contents(contents.flushed);
  if (ended.loss.directories)
    for (auto entry = ended.unflushed.directories.rbegin(); entry != ended.unflushed.directories.rend();
         ++entry)
      (*entry)();
}

void PowerCut::go_on() noexcept {
  faults.calls_left = -1;
  faults.power_is_off = false;
}

bool PowerCut::happened() noexcept { return faults.power_is_off; }

FailingReads::FailingReads(ReadFault fault) {
  const std::lock_guard lock(read_fault_mutex);
  read_fault = std::move(fault);
  a_read_failed = false;
}

FailingReads::~FailingReads() {
  const std::lock_guard lock(read_fault_mutex);
  read_fault.reset();
}

bool FailingReads::happened() noexcept { return a_read_failed; }

const std::vector<Loss> kEveryLoss = {
    {},
    {.torn_write = true},
    {.contents = true},
    {.directories = true},
    {.contents = true, .directories = true},
};

void for_each_power_cut(const std::function<void()>& prepare, const std::function<void()>& run,
                        const std::function<void()>& inspect, const std::vector<Loss>& losses) {
  for (const Loss& loss : losses) {
    bool interrupted = true;
    for (int n = 0; interrupted; ++n) {
      SCOPED_TRACE(testing::Message()
                   << "power cut at call " << n << ", contents " << loss.contents << ", directories "
                   << loss.directories << ", torn " << loss.torn_write);
      prepare();
      {
        const PowerCut cut(n, loss);
        run();
        interrupted = PowerCut::happened();
      }
      inspect();
      if (testing::Test::HasFailure()) return;
    }
  }
}

}  // namespace vorlane

// The program's own definitions go before those of the C library.
extern "C" {

using namespace vorlane;

int open(const char* path, int flags, ...) {
  va_list arguments;
  va_start(arguments, flags);
  const mode_t mode = (flags & O_CREAT) != 0 ? va_arg(arguments, mode_t) : 0;
  va_end(arguments);
  const bool changes = (flags & (O_CREAT | O_TRUNC)) != 0;
  if (changes && fails()) return -1;
  struct stat status;
  const bool creates = changes && lstat(path, &status) != 0;
  const int file = static_cast<int>(syscall(SYS_openat, AT_FDCWD, path, flags & ~O_TRUNC, mode));
  if (file < 0) return -1;
  if (creates)
    remember_entry([path = std::string(path)] { syscall(SYS_unlinkat, AT_FDCWD, path.c_str(), 0); });
  if ((flags & O_TRUNC) != 0) {
    remember_contents(file);
    syscall(SYS_ftruncate, file, 0);
  }
  return file;
}

ssize_t pread(int file, void* bytes, size_t size, off_t offset) {
  if (!read_fails(file, offset, offset + size)) return syscall(SYS_pread64, file, bytes, size, offset);
  errno = EIO;
  return -1;
}

ssize_t write(int file, const void* bytes, size_t size) {
  return write_bytes(file, {static_cast<const char*>(bytes), size}, [&](std::string_view part) {
    return syscall(SYS_write, file, part.data(), part.size());
  });
}

ssize_t pwrite(int file, const void* bytes, size_t size, off_t offset) {
  return write_bytes(file, {static_cast<const char*>(bytes), size}, [&](std::string_view part) {
    return syscall(SYS_pwrite64, file, part.data(), part.size(), offset);
  });
}

int ftruncate(int file, off_t size) noexcept {
  if (fails()) return -1;
  remember_contents(file);
  return static_cast<int>(syscall(SYS_ftruncate, file, size));
}

int fchmod(int file, mode_t mode) noexcept {
  return fails() ? -1 : static_cast<int>(syscall(SYS_fchmod, file, mode));
}

int fsync(int file) { return flush(file); }
int fdatasync(int file) { return flush(file); }

// Where nothing can be flushed any more, the memory of the machine then forgets what the disk does not have.
int posix_fadvise(int file, off_t, off_t, int advice) noexcept {
  struct stat status = {};
  fstat(file, &status);
  const auto unflushed = faults.unflushed.contents.find(status.st_ino);
  if (advice == POSIX_FADV_DONTNEED && faults.power_is_off && unflushed != faults.unflushed.contents.end())
    unflushed->second.file.set_contents(unflushed->second.flushed);
  return 0;
}

int rename(const char* from, const char* to) noexcept { return renameat2(AT_FDCWD, from, AT_FDCWD, to, 0); }

int renameat2(int from_folder, const char* from, int to_folder, const char* to, unsigned flags) noexcept {
  if (fails()) return -1;
  const auto give_back = return_of(to);
  const long result = syscall(SYS_renameat2, from_folder, from, to_folder, to, flags);
  if (result == 0)
    remember_entry([=, from = std::string(from), to = std::string(to)] {
      syscall(SYS_renameat2, AT_FDCWD, to.c_str(), AT_FDCWD, from.c_str(), 0);
      give_back();
    });
  return static_cast<int>(result);
}

int link(const char* from, const char* to) noexcept {
  if (fails()) return -1;
  const long result = syscall(SYS_linkat, AT_FDCWD, from, AT_FDCWD, to, 0);
  if (result == 0) remember_entry([to = std::string(to)] { syscall(SYS_unlinkat, AT_FDCWD, to.c_str(), 0); });
  return static_cast<int>(result);
}

int unlink(const char* path) noexcept {
  if (fails()) return -1;
  const auto give_back = return_of(path);
  const long result = syscall(SYS_unlinkat, AT_FDCWD, path, 0);
  if (result == 0) remember_entry(give_back);
  return static_cast<int>(result);
}

int mkdir(const char* path, mode_t mode) noexcept {
  if (fails()) return -1;
  const long result = syscall(SYS_mkdirat, AT_FDCWD, path, mode);
  if (result == 0)
    remember_entry(
        [path = std::string(path)] { syscall(SYS_unlinkat, AT_FDCWD, path.c_str(), AT_REMOVEDIR); });
  return static_cast<int>(result);
}

int rmdir(const char* path) noexcept {
  if (fails()) return -1;
  const long result = syscall(SYS_unlinkat, AT_FDCWD, path, AT_REMOVEDIR);
  if (result == 0)
    remember_entry([path = std::string(path)] { syscall(SYS_mkdirat, AT_FDCWD, path.c_str(), 0777); });
  return static_cast<int>(result);
}
}
