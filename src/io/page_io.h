#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "base/fork_guard.h"
#include "base/ids.h"
#include "page/page.h"

namespace vorlane {

// A database file is a header and the sealed pages behind it, in the order of their numbers.
inline constexpr size_t kFileHeaderSize = 512;
constexpr uint64_t page_offset(PageId id) { return kFileHeaderSize + uint64_t{id} * kSealedPageSize; }

// A part of the database file and what it shall hold.
struct FileWrite {
  uint64_t offset;
  std::string_view bytes;
};

// The bytes of one database, in a file or in memory: what everything that reads or writes it goes through.
// Any number of threads may call it at once; those that touch the same bytes see to their order themselves.
// Failures are thrown as StorageError of kind Io. In a forked child every call fails with `DatabaseLocked`.
class PageIo {
 public:
  PageIo() = default;
  PageIo(const PageIo&) = delete;
  PageIo& operator=(const PageIo&) = delete;
  virtual ~PageIo() = default;

  // Fills the buffer; it fails when there are fewer bytes.
  void read_at(uint64_t offset, std::span<char> buffer);

  // Writes past the end lengthen the database. What lies between reads as zeros.
  void write_at(uint64_t offset, std::string_view bytes);

  // Writes in the order of the list. Neighbours, in the file and in memory, go in one piece.
  void write_all(std::span<const FileWrite> writes);

  // Returns when everything written before lies on stable storage. After a failure nobody reads any more what
  // never came there, but for the header, which says what is in force.
  void sync();

  uint64_t file_size();
  void set_len(uint64_t length);

  // Whether the next opening will find this database, and not another that has taken its place.
  bool is_in_place();

 private:
  virtual void do_read(uint64_t offset, std::span<char> buffer) = 0;
  virtual void do_write(uint64_t offset, std::string_view bytes) = 0;
  virtual void do_sync() = 0;
  virtual void do_forget_unwritten() {}
  virtual uint64_t do_file_size() = 0;
  virtual void do_set_len(uint64_t length) = 0;
  virtual bool do_is_in_place() { return true; }

  void forget_unwritten() noexcept;

  ForkGuard fork_guard_;
};

// Makes the file long enough for a page at this offset. It grows in large steps, so that few commits change
// its length.
void ensure_file_len(PageIo& io, uint64_t offset);

}  // namespace vorlane
