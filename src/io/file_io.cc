#include "io/file_io.h"

#include <array>
#include <utility>

#include "base/storage_error.h"

namespace vorlane {
namespace {

constexpr uint64_t kFirstSize = 1 << 20;

}  // namespace

FileIo::FileIo(LockedFile file, std::string path)
    : file_(std::move(file)), path_(std::move(path)), identity_(file_->identity()) {
  if (file_->size() == 0) file_->set_size(kFirstSize);
}

void FileIo::do_read(uint64_t offset, std::span<char> buffer) {
  if (file_->read_at(offset, buffer) < buffer.size())
    throw StorageError::io("read past end of mapping")
        .with_remedy("the database file is cut short, as by a copy that did not end");
}

void FileIo::do_write(uint64_t offset, std::string_view bytes) { file_->write_at(offset, bytes); }
void FileIo::do_sync() { file_->sync_contents(); }

// The header goes back with its whole block, for which the disk need not be read.
void FileIo::do_forget_unwritten() {
  std::array<char, 4096> block;
  const size_t size = file_->read_at(0, block);
  file_->forget_cached();
  file_->write_at(0, {block.data(), size});
}

uint64_t FileIo::do_file_size() { return file_->size(); }
void FileIo::do_set_len(uint64_t length) { file_->set_size(length); }
bool FileIo::do_is_in_place() { return path_.empty() || leads_to(path_, identity_); }

}  // namespace vorlane
