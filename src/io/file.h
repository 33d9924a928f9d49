#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace vorlane {

// An open file, which ends with its owner. Every failure is a StorageError of kind Io. Reads and writes at an
// offset may come from many threads at once; the others move the file's position and belong to one.
class File {
 public:
  // Flags are those of open(2). A new file gets the mode 0666, less what the process's mask takes away.
  static File open(const std::string& path, int flags);

  // Nothing when there is no such file.
  static std::optional<File> find(const std::string& path, int flags);

  File(File&& other) noexcept;
  File& operator=(File&& other) noexcept;
  ~File();

  int descriptor() const noexcept { return descriptor_; }

  uint64_t size() const;
  void set_size(uint64_t size);
  bool is_regular() const;
  mode_t permissions() const;
  void set_permissions(mode_t permissions);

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

 private:
  explicit File(int descriptor) noexcept : descriptor_(descriptor) {}

  int descriptor_;  // -1 after a move
};

// The path as the system takes it. One with a NUL byte inside would name another file and is refused.
const char* system_path(const std::string& path);

}  // namespace vorlane
