#pragma once

#include "io/locked_file.h"
#include "io/page_io.h"

namespace vorlane {

// A database in a file.
class FileIo : public PageIo {
 public:
  // The file must be open for reading and writing. A new one gets its first megabyte here.
  explicit FileIo(LockedFile file);

 protected:
  void do_write(uint64_t offset, std::string_view bytes) override;

 private:
  void do_read(uint64_t offset, std::span<char> buffer) override;
  void do_sync() override;
  uint64_t do_file_size() override;
  void do_set_len(uint64_t length) override;

  LockedFile file_;
};

}  // namespace vorlane
