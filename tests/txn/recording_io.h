#pragma once

#include <algorithm>
#include <functional>
#include <string>
#include <vector>

#include "base/storage_error.h"
#include "io/page_io.h"

namespace vorlane {

// What happened to a file: writes, and flushes, which have no bytes.
struct FileEvent {
  uint64_t offset;
  std::string bytes;

  void apply_to(std::string& file) const {
    file.resize(std::max<size_t>(file.size(), offset + bytes.size()));
    file.replace(offset, bytes.size(), bytes);
  }
};

// A file in memory that outlives the databases opened on it.
struct RecordedFile {
  std::string bytes;
  std::vector<FileEvent> events;              // how it became what it is
  int calls_left = -1;                        // until the one that fails; negative when none will
  std::function<void()> before_call = [] {};  // what somebody else does to it
  bool has_its_name = true;
};

class RecordingIo : public PageIo {
 public:
  explicit RecordingIo(RecordedFile& file) : file_(file) {}

 private:
  void may_fail() {
    file_.before_call();
    if (file_.calls_left >= 0 && file_.calls_left-- == 0)
      throw StorageError(StorageError::Io, IoError{5, {}});
  }
  void do_read(uint64_t offset, std::span<char> buffer) override {
    VORLANE_CHECK(offset + buffer.size() <= file_.bytes.size(), "read past the end");
    std::copy_n(file_.bytes.begin() + offset, buffer.size(), buffer.begin());
  }
  void do_write(uint64_t offset, std::string_view bytes) override {
    may_fail();
    file_.events.push_back({offset, std::string(bytes)});
    file_.events.back().apply_to(file_.bytes);
  }
  void do_sync() override {
    may_fail();
    file_.events.push_back({});
  }
  uint64_t do_file_size() override { return file_.bytes.size(); }
  void do_set_len(uint64_t length) override {
    may_fail();
    file_.bytes.resize(length);
  }

  bool do_is_in_place() override { return file_.has_its_name; }

  RecordedFile& file_;
};

}  // namespace vorlane
