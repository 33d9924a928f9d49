#pragma once

#include "io/file.h"
#include "io/page_io.h"

namespace vorlane {

// Takes the lock that keeps every other process, and every other opening in this one, from the database. It
// is held as long as the file is open. Throws `DatabaseLocked` when somebody else has it.
void lock_database_file(const File& file);

// A database in a file.
class FileIo : public PageIo {
 public:
  // The file must be open for reading and writing, and locked. A new one gets its first megabyte here.
  explicit FileIo(File file);

 private:
  void do_read(uint64_t offset, std::span<char> buffer) override;
  void do_write(uint64_t offset, std::string_view bytes) override;
  void do_sync() override;
  uint64_t do_file_size() override;
  void do_set_len(uint64_t length) override;

  File file_;
};

}  // namespace vorlane
