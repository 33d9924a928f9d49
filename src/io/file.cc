#include "io/file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "base/utf8.h"
#include "io/descriptor.h"

namespace vorlane {
namespace {

// Repeats a system call while signals interrupt it; any other failure is thrown.
template <class Call>
auto check(Call call) {
  for (;;) {
    const auto result = call();
    if (result >= 0) return result;
    if (errno != EINTR) throw StorageError::last_io_error();
  }
}

struct stat status_of(int descriptor) {
  struct stat status;
  check([&] { return fstat(descriptor, &status); });
  return status;
}

// Calls `write_some` with what is left of the bytes until nothing is.
template <class WriteSome>
void write_whole(std::string_view bytes, WriteSome write_some) {
  while (!bytes.empty()) {
    const ssize_t written = check([&] { return write_some(bytes); });
    if (written == 0) throw StorageError::io("failed to write whole buffer");
    bytes.remove_prefix(static_cast<size_t>(written));
  }
}

}  // namespace

bool leads_to(const std::string& path, const FileIdentity& file) {
  struct stat there;
  // Any other failure says nothing about the file, as when the user has changed or a server does not answer.
  if (stat(system_path(path), &there) != 0) return errno != ENOENT && errno != ENOTDIR;
  return file == FileIdentity{there.st_dev, there.st_ino};
}

const char* system_path(const std::string& path) {
  if (path.find('\0') != std::string::npos)
    throw StorageError::io("file name contained an unexpected NUL byte");
  return path.c_str();
}

StorageError path_error(const std::string& path, int code) {
  IoError error = IoError::from_errno(code);
  if (code == ENOENT || code == EACCES || code == EROFS || code == EEXIST)
    error.text = error.message() + ": " + to_utf8_lossy(path);
  return StorageError(StorageError::Io, error);
}

std::optional<File> File::find(const std::string& path, int flags, mode_t permissions) {
  const char* name = system_path(path);
  Descriptor descriptor;
  do descriptor = Descriptor(::open(name, flags | O_CLOEXEC, permissions));
  while (!descriptor.is_open() && errno == EINTR);
  if (descriptor.is_open()) return File(descriptor.release());
  if (errno == ENOENT) return std::nullopt;
  throw path_error(path, errno);
}

File File::open(const std::string& path, int flags, mode_t permissions) {
  std::optional<File> file = find(path, flags, permissions);
  if (!file) throw path_error(path, ENOENT);
  return std::move(*file);
}

// The file is for its creator alone until it has its rights: who opened it before could read it for good.
File File::create(const std::string& path, int flags, const FileRights& rights) {
  const bool is_like_another = rights.owner != FileRights::kCreator;
  File file =
      open(path, flags | O_CREAT | O_EXCL, is_like_another ? kForOwner.permissions : rights.permissions);
  if (!is_like_another) return file;
  try {
    file.adopt(rights);
    return file;
  } catch (const StorageError&) {
    unlink(path.c_str());
    throw;
  }
}

File::File(File&& other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}

File& File::operator=(File&& other) noexcept {
  std::swap(descriptor_, other.descriptor_);
  return *this;
}

void File::close() noexcept {
  if (descriptor_ >= 0) ::close(std::exchange(descriptor_, -1));
}

uint64_t File::size() const { return static_cast<uint64_t>(status_of(descriptor_).st_size); }

void File::set_size(uint64_t size) {
  check([&] { return ftruncate(descriptor_, static_cast<off_t>(size)); });
}

bool File::is_regular() const { return S_ISREG(status_of(descriptor_).st_mode); }

FileIdentity File::identity() const {
  const struct stat status = status_of(descriptor_);
  return {status.st_dev, status.st_ino};
}

FileRights File::rights() const { return FileRights::in(status_of(descriptor_)); }

void File::set_permissions(mode_t permissions) {
  check([&] { return fchmod(descriptor_, permissions); });
}

// Only root can give a file away, and others only to a group of their own. Many shared folders and USB disks
// have neither owners nor permissions.
void File::adopt(const FileRights& rights) {
  const auto belongs_to = [this](uid_t owner, gid_t group) { return fchown(descriptor_, owner, group) == 0; };
  const bool has_group =
      belongs_to(rights.owner, rights.group) || belongs_to(FileRights::kCreator, rights.group);
  try {
    set_permissions(has_group ? rights.permissions : rights.in_other_group());
  } catch (const StorageError& error) {
    const int code = error.io_error().code;
    if (code != EPERM && code != EOPNOTSUPP && code != ENOSYS) throw;
  }
}

size_t File::read(std::span<char> buffer) {
  return static_cast<size_t>(check([&] { return ::read(descriptor_, buffer.data(), buffer.size()); }));
}

void File::write(std::string_view bytes) {
  write_whole(bytes, [&](std::string_view left) { return ::write(descriptor_, left.data(), left.size()); });
}

size_t File::read_at(uint64_t offset, std::span<char> buffer) const {
  size_t done = 0;
  while (done < buffer.size()) {
    const ssize_t got = check([&] {
      return pread(descriptor_, buffer.data() + done, buffer.size() - done,
                   static_cast<off_t>(offset + done));
    });
    if (got == 0) break;
    done += static_cast<size_t>(got);
  }
  return done;
}

void File::write_at(uint64_t offset, std::string_view bytes) {
  const uint64_t end = offset + bytes.size();
  write_whole(bytes, [&](std::string_view left) {
    return pwrite(descriptor_, left.data(), left.size(), static_cast<off_t>(end - left.size()));
  });
}

void File::sync() {
  check([&] { return fsync(descriptor_); });
}

void File::sync_contents() {
  check([&] { return fdatasync(descriptor_); });
}

void File::forget_cached() const noexcept { posix_fadvise(descriptor_, 0, 0, POSIX_FADV_DONTNEED); }

}  // namespace vorlane
