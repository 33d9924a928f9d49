#pragma once

#include <fmt/core.h>

#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/error.h"
#include "io/file.h"

namespace vorlane {

// A write of the shell that the system refused. The text is the system's.
class OutputError : public Error {
 public:
  using Error::Error;
};

// Where the shell writes: a standard stream, a file or a text. It collects what it gets and hands it on in
// large pieces. A terminal gets control characters as escapes, so that no stored text can steer it.
class Output {
 public:
  Output() = default;  // a text
  explicit Output(int descriptor);
  explicit Output(File file);

  bool is_terminal() const noexcept { return is_terminal_; }

  // These only collect.
  void append(std::string_view text) { is_terminal_ ? append_escaped(text) : append_as_is(text); }
  void append_as_is(std::string_view text) { collected_.append(text); }
  void append_spaces(size_t count) { collected_.append(count, ' '); }
  void push_back(char printable) { collected_.push_back(printable); }
  template <class... Fields>
  void print(fmt::format_string<Fields...> pattern, Fields&&... fields) {
    append(fmt::format(pattern, std::forward<Fields>(fields)...));
  }

  // These write, and fail with OutputError or, after Ctrl-C, with `Interrupted`. What was not written then is
  // dropped. A long loop calls the first one after each row.
  void flush_if_full();
  void flush();

  // A message: it is written at once, and nobody is told when that fails.
  template <class... Fields>
  void say(fmt::format_string<Fields...> pattern, Fields&&... fields) {
    print(pattern, std::forward<Fields>(fields)...);
    flush_quietly();
  }
  void flush_quietly();

  // All that a text was given.
  const std::string& text() const noexcept { return collected_; }

 private:
  void append_escaped(std::string_view text);

  std::optional<File> file_;
  int descriptor_ = -1;  // -1: a text
  bool is_terminal_ = false;
  std::string collected_;
};

}  // namespace vorlane
