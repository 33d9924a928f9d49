#pragma once

#include <string>

#include "io/locked_file.h"
#include "io/page_io.h"

namespace vorlane {

// A database in a file.
class FileIo : public PageIo {
 public:
  // The file must be open for reading and writing. A new one gets its first megabyte here. The path is that
  // of a database which others may replace while it is in use.
  explicit FileIo(LockedFile file, std::string path = "");

 protected:
  void do_write(uint64_t offset, std::string_view bytes) override;

 private:
  void do_read(uint64_t offset, std::span<char> buffer) override;
  void do_sync() override;
  void do_forget_unwritten() override;
  uint64_t do_file_size() override;
  void do_set_len(uint64_t length) override;
  bool do_is_in_place() override;

  LockedFile file_;
  const std::string path_;  // may be empty
  const FileIdentity identity_;
};

}  // namespace vorlane
