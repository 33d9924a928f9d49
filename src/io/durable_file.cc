#include "io/durable_file.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <new>
#include <vector>

#include "base/utf8.h"
#include "io/directory.h"
#include "io/locked_file.h"

namespace vorlane {
namespace {

constexpr int kTemporaryNames = 1024;
constexpr size_t kCopyChunk = 8192;

StorageError not_regular(const std::string& path) {
  return StorageError::io(to_utf8_lossy(path) + " is not a regular file");
}

// What the path itself names, without following a symbolic link; nothing when it names nothing.
std::optional<struct stat> status_of(const std::string& path) {
  struct stat status;
  if (lstat(system_path(path), &status) == 0) return status;
  if (errno == ENOENT) return std::nullopt;
  throw StorageError::last_io_error();
}

// A file that this process creates now. It is removed again unless it is kept.
class NewFile {
 public:
  NewFile(const std::string& path, const FileRights& rights)
      : path_(path), file_(File::create(path, O_WRONLY, rights)) {}
  ~NewFile() {
    if (kept_) return;
    unlink(path_.c_str());
    try {
      sync_directory(path_);
    } catch (...) {  // the failure that led here is the one to report
    }
  }

  File* operator->() noexcept { return &file_; }
  void keep() noexcept { kept_ = true; }

 private:
  const std::string path_;
  File file_;
  bool kept_ = false;
};

bool is_process_and_count(std::string_view end) {
  return std::ranges::count(end, '.') == 1 && end.find_first_not_of("0123456789.") == std::string_view::npos;
}

// Those that create_temporary_file() made for a path.
std::vector<std::string> temporary_files(const std::string& path) {
  const std::string directory = directory_of(path);
  const std::string begin = std::filesystem::path(path).filename().string() + ".tmp.";
  std::vector<std::string> files;
  for (const std::string& name : names_in(directory))
    if (name.starts_with(begin) && is_process_and_count(std::string_view(name).substr(begin.size())))
      files.push_back(directory + "/" + name);
  return files;
}

// NFS locks only what is open for writing, but a copy of a read-only file can only be read.
std::optional<File> find_lockable_file(const std::string& path) {
  try {
    return find_regular_file(path, Access::ReadWrite);
  } catch (const StorageError&) {
    return find_regular_file(path, Access::Read);
  }
}

// Both give a file a path that must be free. False: the file system cannot do that.
bool try_link(const std::string& file, const std::string& path) {
  if (link(file.c_str(), system_path(path)) == 0) return true;
  if (errno == EEXIST) throw path_error(path, errno);
  return false;
}

bool try_rename(const std::string& file, const std::string& path) {
  if (renameat2(AT_FDCWD, file.c_str(), AT_FDCWD, system_path(path), RENAME_NOREPLACE) == 0) return true;
  if (errno == EEXIST) throw path_error(path, errno);
  return false;
}

// What every file system can do: the file replaces an empty one, which only one process can have created.
void replace_new_file(const std::string& file, const std::string& path) {
  NewFile place(path, File::kForOwner);
  if (std::rename(file.c_str(), path.c_str()) != 0) throw StorageError::last_io_error();
  place.keep();
}

// The error of a replacement that failed, after its temporary file was removed.
StorageError clean_up_after(const StorageError& failure, const std::string& temporary) {
  if (unlink(temporary.c_str()) == 0 || errno == ENOENT) return failure;
  const IoError removal = IoError::from_errno(errno);
  return StorageError::io(
      fmt::format("atomic replacement failed ({}); temporary-file cleanup also failed ({})",
                  failure.io_error().message(), removal.message()));
}

}  // namespace

TemporaryFile create_temporary_file(const std::string& path, const FileRights& rights) {
  static std::atomic<uint64_t> counter{0};
  for (int i = 0; i < kTemporaryNames; ++i) {
    std::string temporary = fmt::format("{}.tmp.{}.{}", path, getpid(), counter.fetch_add(1));
    try {
      File file = File::create(temporary, O_RDWR, rights);
      return {std::move(temporary), std::move(file)};
    } catch (const StorageError& error) {
      if (error.io_error().code != EEXIST) throw;
    }
  }
  throw StorageError::io("could not reserve a unique atomic-write temporary path");
}

void link_temporary_file(const std::string& temporary, const std::string& path) {
  if (try_link(temporary, path) || try_rename(temporary, path)) return;
  replace_new_file(temporary, path);
}

void rename_temporary_file(const std::string& temporary, const std::string& path) {
  if (try_rename(temporary, path)) return;
  if (!try_link(temporary, path)) return replace_new_file(temporary, path);
  remove_file(temporary);
}

std::optional<IoError> atomic_write_file(const std::string& path, std::string_view bytes,
                                         const FileRights& rights) {
  const auto replaced = status_of(path);
  if (replaced && !S_ISREG(replaced->st_mode)) throw not_regular(path);

  TemporaryFile temporary =
      create_temporary_file(path, replaced ? FileRights::in(*replaced).within(rights) : rights);
  try {
    temporary.file.write(bytes);
    temporary.file.sync();
    if (std::rename(temporary.path.c_str(), path.c_str()) != 0) throw StorageError::last_io_error();
  } catch (const StorageError& failure) {
    throw clean_up_after(failure, temporary.path);
  }

  try {
    sync_directory(path);
    return std::nullopt;
  } catch (const StorageError& failure) {
    return failure.io_error();
  } catch (const std::bad_alloc&) {  // for the caller, too, the file is replaced
    return IoError::from_errno(ENOMEM);
  }
}

void remove_unfinished_writes(const std::string& path) {
  try {
    for (const std::string& temporary : temporary_files(path)) remove_file(temporary);
  } catch (const StorageError&) {  // they do no harm to the database
  }
}

bool has_file_without_name(const std::string& path) {
  return std::ranges::any_of(temporary_files(path), [](const std::string& temporary) {
    std::error_code no_file;
    return std::filesystem::hard_link_count(temporary, no_file) == 1;
  });
}

void remove_abandoned_file(const std::string& path) {
  for (const std::string& temporary : temporary_files(path)) {
    try {
      std::optional<File> file = find_lockable_file(temporary);
      if (!file || file->size() == 0) continue;  // somebody may be about to lock it
      const LockedFile lock(std::move(*file));
      if (!path_exists(temporary)) continue;  // whoever had the lock has just finished
      std::error_code no_file;
      if (std::filesystem::equivalent(temporary, path, no_file)) remove_file(path);
      remove_file(temporary);
    } catch (const StorageError&) {  // somebody is at work, or it is not ours
    }
  }
}

void create_file_durable(const std::string& path, std::string_view bytes, const FileRights& rights) {
  NewFile file(path, rights);
  file->write(bytes);
  file->sync();
  sync_directory(path);
  file.keep();
}

void copy_file_durable(const std::string& source, File& copy) {
  File from = open_regular_file(source, Access::Read);
  std::array<char, kCopyChunk> chunk;
  while (const size_t size = from.read(chunk)) copy.write({chunk.data(), size});
  copy.sync();
}

void rewrite_file_durable(const std::string& path, std::string_view bytes) {
  File file = File::open(path, O_WRONLY | O_CREAT | O_TRUNC);
  file.write(bytes);
  file.sync();
  sync_directory(path);
}

void append_file_durable(const std::string& path, std::string_view bytes) {
  File file = File::open(path, O_WRONLY | O_APPEND);
  file.write(bytes);
  file.sync();
}

void write_at_path_durable(const std::string& path, uint64_t offset, std::string_view bytes) {
  File file = File::open(path, O_WRONLY);
  file.write_at(offset, bytes);
  file.sync();
}

void set_file_len_durable(const std::string& path, uint64_t length) {
  File file = File::open(path, O_WRONLY);
  file.set_size(length);
  file.sync();
}

void sync_directory(const std::string& path) {
  File directory = File::open(directory_of(path), O_RDONLY | O_DIRECTORY);
  try {
    directory.sync();
  } catch (const StorageError& error) {
    if (error.io_error().code != EINVAL) throw;  // some shared folders can flush files only
  }
}

std::optional<File> find_regular_file(const std::string& path, Access access) {
  const int mode = access == Access::None ? O_PATH : access == Access::Read ? O_RDONLY : O_RDWR;
  std::optional<File> file = File::find(path, mode | O_NOFOLLOW | O_NONBLOCK);
  if (file && !file->is_regular()) throw not_regular(path);
  return file;
}

File open_regular_file(const std::string& path, Access access) {
  std::optional<File> file = find_regular_file(path, access);
  if (!file) throw path_error(path, ENOENT);
  return std::move(*file);
}

FileRights rights_of(const std::string& path) {
  const auto status = status_of(path);
  return status && S_ISREG(status->st_mode) ? FileRights::in(*status) : File::kForOwner;
}

// Only the system knows the mask, and what a folder has in its place. It tells by an empty file, whose name
// nobody else takes for the destination.
FileRights rights_taken_from(const std::string& path, const std::string& destination) {
  FileRights rights = rights_of(path);
  if (path_exists(destination)) return rights;
  try {
    const TemporaryFile probe = create_temporary_file(destination);
    rights.permissions &= probe.file.rights().permissions;
    remove_file(probe.path);
  } catch (const StorageError&) {  // whoever creates the file there says why, if that fails, too
    rights.permissions &= File::kForOwner.permissions;
  }
  return rights;
}

bool path_exists(const std::string& path) { return status_of(path).has_value(); }

}  // namespace vorlane
