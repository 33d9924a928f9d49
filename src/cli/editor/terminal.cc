#include "cli/editor/terminal.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <new>
#include <utility>

#include "cli/input.h"

namespace vorlane {
namespace {

constexpr size_t kReadSize = 4096;

void drop_last_character(SecretBytes& text) {
  while (!text.empty() && (text.back() & 0xC0) == 0x80) text.pop_back();
  if (!text.empty()) text.pop_back();
}

// What a signal handler needs to end raw mode.
int raw_descriptor;
termios mode_before;

void end_in_old_mode(int signal) {
  tcsetattr(raw_descriptor, TCSANOW, &mode_before);
  [[maybe_unused]] const ssize_t written =
      ::write(raw_descriptor, kMarkNoPastes.data(), kMarkNoPastes.size());
  ::signal(signal, SIG_DFL);
  raise(signal);
}

bool ends_process(int signal) noexcept {
  struct sigaction action = {};
  return sigaction(signal, nullptr, &action) == 0 && action.sa_handler == SIG_DFL;
}

}  // namespace

std::optional<WindowSize> find_window_size(int descriptor) noexcept {
  winsize size = {};
  if (ioctl(descriptor, TIOCGWINSZ, &size) != 0 || size.ws_col == 0) return std::nullopt;
  return WindowSize{size.ws_col, size.ws_row > 0 ? size.ws_row : WindowSize().rows};
}

Terminal::RawMode::RawMode(Terminal& terminal) {
  terminal.open();
  descriptor_ = terminal.keyboard_;
  if (tcgetattr(descriptor_, &before_) != 0) throw StorageError::last_io_error();
  raw_descriptor = descriptor_;
  mode_before = before_;
  for (const int signal : {SIGHUP, SIGQUIT, SIGTERM})
    if (ends_process(signal)) endings_.emplace_back(signal, end_in_old_mode);
  termios raw = before_;
  raw.c_iflag &= ~(ICRNL | INLCR | IGNCR | ISTRIP | IXON);
  raw.c_lflag &= ~(ECHO | ECHONL | ICANON | IEXTEN | ISIG);
  raw.c_cc[VMIN] = 1;
  raw.c_cc[VTIME] = 0;
  if (tcsetattr(descriptor_, TCSANOW, &raw) != 0) throw StorageError::last_io_error();
}

Terminal::RawMode::~RawMode() { tcsetattr(descriptor_, TCSANOW, &before_); }

void Terminal::open() {
  if (screen_) return;
  if (isatty(STDIN_FILENO) != 1) own_keyboard_ = File::open("/dev/tty", O_RDWR);
  keyboard_ = own_keyboard_ ? own_keyboard_->descriptor() : STDIN_FILENO;
  const bool can_write = (fcntl(keyboard_, F_GETFL) & O_ACCMODE) == O_RDWR;
  screen_ = can_write ? Output(keyboard_) : Output(File::open("/dev/tty", O_WRONLY));
}

void Terminal::write(std::string_view bytes) noexcept {
  try {
    screen_->append_as_is(bytes);
    screen_->flush_quietly();
  } catch (const std::bad_alloc&) {
  }
}

bool Terminal::wait_briefly() { return has_unread_bytes() || vorlane::wait_briefly(keyboard_, POLLIN); }

std::optional<char> Terminal::read_byte() {
  if (!has_unread_bytes()) {
    SecretBytes more(kReadSize);
    more.resize(read_interruptibly(keyboard_, more));
    received_ = std::move(more);
    next_ = 0;
    if (received_.empty()) return std::nullopt;
  }
  return std::exchange(received_[next_++], '\0');
}

SecretBytes Terminal::read_passphrase(std::string_view prompt) {
  struct EndLine {
    Terminal& terminal;
    ~EndLine() { terminal.write("\n"); }
  };
  const RawMode raw(*this);
  write(prompt);
  const EndLine end_line{*this};
  return read_hidden_line();
}

SecretBytes Terminal::read_hidden_line() {
  constexpr char kCtrlC = 3, kCtrlD = 4, kCtrlU = 21, kRubOut = 127;
  SecretBytes line;
  for (;;) {
    const std::optional<char> byte = read_byte();
    if (!byte || byte == kCtrlD) throw StorageError::io("unexpected end of file");
    if (byte == kCtrlC) throw_interrupted();
    if (byte == '\r' || byte == '\n') return line;
    if (byte == kCtrlU)
      line.clear();
    else if (byte == kRubOut || byte == '\b')
      drop_last_character(line);
    else
      line.push_back(*byte);
  }
}

}  // namespace vorlane
