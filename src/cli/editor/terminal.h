#pragma once

#include <termios.h>

#include <cstddef>
#include <list>
#include <optional>
#include <string_view>

#include "base/secret.h"
#include "cli/interrupt.h"
#include "cli/output.h"

namespace vorlane {

struct WindowSize {
  size_t columns = 80;
  size_t rows = 24;

  bool operator==(const WindowSize&) const = default;
};

// Nothing when this is no terminal, or one that does not know.
std::optional<WindowSize> find_window_size(int descriptor) noexcept;

// The terminal marks what is pasted, or does no more.
inline constexpr std::string_view kMarkPastes = "\x1b[?2004h", kMarkNoPastes = "\x1b[?2004l";

// The keyboard and the screen of whoever runs the shell, also when the standard streams lead elsewhere. They
// are opened when they are first needed. Failures are StorageErrors, and SIGINT ends a wait with
// `Interrupted`.
class Terminal {
 public:
  // While it lives, keys come one by one and are not shown, and none sends a signal. One from elsewhere that
  // ends the process gives the terminal back first. There is one at a time.
  class RawMode {
   public:
    explicit RawMode(Terminal& terminal);
    ~RawMode();
    RawMode(const RawMode&) = delete;
    RawMode& operator=(const RawMode&) = delete;

   private:
    int descriptor_;
    termios before_;
    std::list<SignalScope> endings_;
  };

  // One line that is not shown.
  SecretBytes read_passphrase(std::string_view prompt);

  // The rest needs raw mode.
  WindowSize size() const noexcept { return find_window_size(keyboard_).value_or(WindowSize()); }
  void write(std::string_view bytes) noexcept;  // as they are; a failure is left to the next read

  bool has_unread_bytes() const noexcept { return next_ < received_.size(); }
  bool wait_briefly();              // whether a byte can be read
  std::optional<char> read_byte();  // nothing when the terminal is gone

 private:
  void open();
  SecretBytes read_hidden_line();

  std::optional<File> own_keyboard_;  // when standard input is not the terminal
  int keyboard_ = -1;
  std::optional<Output> screen_;
  SecretBytes received_;  // what is typed ahead waits here, so it may hold a passphrase
  size_t next_ = 0;
};

}  // namespace vorlane
