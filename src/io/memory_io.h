#pragma once

#include <shared_mutex>
#include <string>

#include "io/page_io.h"

namespace vorlane {

// A database in memory: the bytes that a file would hold.
class MemoryIo : public PageIo {
 public:
  explicit MemoryIo(std::string bytes = {}) : bytes_(std::move(bytes)) {}

 private:
  void do_read(uint64_t offset, std::span<char> buffer) override;
  void do_write(uint64_t offset, std::string_view bytes) override;
  void do_sync() override {}
  uint64_t do_file_size() override;
  void do_set_len(uint64_t length) override;

  std::shared_mutex mutex_;  // over everything below
  std::string bytes_;
};

}  // namespace vorlane
