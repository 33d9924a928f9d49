#pragma once

#include <sys/stat.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/storage_error.h"

namespace vorlane {

// Tells one file from every other that there is, whatever paths lead to it.
struct FileIdentity {
  dev_t device;
  ino_t number;

  bool operator==(const FileIdentity&) const = default;
};

// Who may do what with a file.
struct FileRights {
  static constexpr uid_t kCreator = -1;

  mode_t permissions;
  uid_t owner = kCreator;
  gid_t group = kCreator;

  static FileRights in(const struct stat& status) {
    return {status.st_mode & 0777, status.st_uid, status.st_gid};
  }

  // The permissions of such a file with another group, which may do no more than everybody.
  mode_t in_other_group() const noexcept { return (permissions & ~0070) | (permissions & 0007) << 3; }

  // These, but nothing for those who may not read what has the others.
  FileRights within(const FileRights& others) const noexcept {
    const mode_t readers = (group == others.group ? others.permissions : others.in_other_group()) & 0444;
    return {permissions & (readers | readers >> 1), owner, group};
  }
};

// An open file, which ends with its owner. Every failure is a StorageError of kind Io. Reads and writes at an
// offset may come from many threads at once; the others move the file's position and belong to one.
class File {
 public:
  static constexpr FileRights kForAll = {0666}, kForOwner = {0600};

  // Flags are those of open(2). A new file gets the permissions that the process's mask leaves.
  static File open(const std::string& path, int flags, mode_t permissions = kForAll.permissions);

  // Nothing when there is no such file.
  static std::optional<File> find(const std::string& path, int flags,
                                  mode_t permissions = kForAll.permissions);

  // A file that must not exist yet. The rights of another file it gets in full, with its owner if root
  // creates it, as far as the disk can keep them: nobody must be locked out of his database by what lies
  // beside it. Where it cannot have the group, its own may do no more than everybody.
  static File create(const std::string& path, int flags, const FileRights& rights);

  File() noexcept = default;  // none yet
  File(File&& other) noexcept;
  File& operator=(File&& other) noexcept;
  ~File() { close(); }

  void close() noexcept;

  int descriptor() const noexcept { return descriptor_; }

  uint64_t size() const;
  void set_size(uint64_t size);
  bool is_regular() const;
  FileIdentity identity() const;
  FileRights rights() const;
  void set_permissions(mode_t permissions);
  void adopt(const FileRights& rights);  // as create() does

  // Reads up to the size of the buffer from the position, and returns how much there was; 0 is the end.
  size_t read(std::span<char> buffer);
  void write(std::string_view bytes);

  // Returns less than the size of the buffer only where the file ends.
  size_t read_at(uint64_t offset, std::span<char> buffer) const;
  void write_at(uint64_t offset, std::string_view bytes);

  // Returns when the contents and what the system knows about the file lie on stable storage.
  void sync();

  // As sync, without what is not needed to read the contents back, such as the time of the last change.
  void sync_contents();

  // Lets the next reads ask the disk, not the memory. What still waits to be written stays.
  void forget_cached() const noexcept;

 private:
  explicit File(int descriptor) noexcept : descriptor_(descriptor) {}

  int descriptor_ = -1;  // when there is none, it is closed, or after a move
};

// Whether the path still leads to that file.
bool leads_to(const std::string& path, const FileIdentity& file);

// The path as the system takes it. One with a NUL byte inside would name another file and is refused.
const char* system_path(const std::string& path);

// The failure of a system call on a path. When that is missing, forbidden or taken, it says which.
StorageError path_error(const std::string& path, int code);

}  // namespace vorlane
