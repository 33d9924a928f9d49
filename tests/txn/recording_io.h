#pragma once

#include <algorithm>
#include <cerrno>
#include <functional>
#include <mutex>
#include <string>
#include <utility>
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

// What a disk can do wrong, and say so.
enum class Fault {
  Refused,  // a write or a flush is not done
  Done,     // it is done all the same, and those that fail after it are not
  Unread,   // a read fails, and no write
};

// A file in memory that outlives the databases opened on it.
struct RecordedFile {
  std::string bytes;
  std::vector<FileEvent> events;  // how it became what it is
  int calls_left = -1;            // until the one that fails; negative when none will
  int failures = 1;               // how many fail then
  Fault fault = Fault::Refused;
  std::function<void()> before_call = [] {};  // what somebody else does to it
  bool has_its_name = true;
};

class RecordingIo : public PageIo {
 public:
  explicit RecordingIo(RecordedFile& file) : file_(file) {}

 private:
  bool fails() {
    if (file_.calls_left < 0 || file_.calls_left-- > 0) return false;
    if (--file_.failures > 0) file_.calls_left = 0;
    return true;
  }

  template <class Call>
  void change(Call call) {
    file_.before_call();
    const bool has_failed = file_.fault != Fault::Unread && fails();
    if (!has_failed || std::exchange(file_.fault, Fault::Refused) == Fault::Done) call();
    if (has_failed) throw StorageError(StorageError::Io, IoError{EIO, {}});
  }

  void do_read(uint64_t offset, std::span<char> buffer) override {
    const std::lock_guard lock(reading_);
    if (file_.fault == Fault::Unread && fails()) throw StorageError(StorageError::Io, IoError{EIO, {}});
    VORLANE_CHECK(offset + buffer.size() <= file_.bytes.size(), "read past the end");
    std::copy_n(file_.bytes.begin() + offset, buffer.size(), buffer.begin());
  }
  void do_write(uint64_t offset, std::string_view bytes) override {
    change([&] {
      file_.events.push_back({offset, std::string(bytes)});
      file_.events.back().apply_to(file_.bytes);
    });
  }
  void do_sync() override {
    change([&] { file_.events.push_back({}); });
  }
  uint64_t do_file_size() override { return file_.bytes.size(); }
  void do_set_len(uint64_t length) override {
    change([&] { file_.bytes.resize(length); });
  }

  bool do_is_in_place() override { return file_.has_its_name; }

  RecordedFile& file_;
  std::mutex reading_;  // as many threads do
};

}  // namespace vorlane
