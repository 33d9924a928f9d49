#include "cli/output.h"

#include <poll.h>
#include <unistd.h>

#include <cerrno>

#include "base/quote.h"
#include "cli/interrupt.h"

namespace vorlane {
namespace {

constexpr size_t kPieceSize = 64 * 1024;

void write_whole(int descriptor, std::string_view bytes) {
  while (!bytes.empty()) {
    if (!wait_briefly(descriptor, POLLOUT)) continue;
    const ssize_t written = ::write(descriptor, bytes.data(), bytes.size());
    if (written < 0 && errno != EINTR && errno != EAGAIN)
      throw OutputError(IoError::from_errno(errno).message());
    if (written > 0) bytes.remove_prefix(static_cast<size_t>(written));
    if (!bytes.empty()) poll_interrupt();
  }
}

}  // namespace

Output::Output(int descriptor) : descriptor_(descriptor), is_terminal_(isatty(descriptor) == 1) {}

Output::Output(File file) : Output(file.descriptor()) { file_ = std::move(file); }

void Output::append_escaped(std::string_view text) {
  for (size_t end = text.find('\n'); end != std::string_view::npos; end = text.find('\n')) {
    collected_.append(escape_controls(text.substr(0, end))) += '\n';
    text.remove_prefix(end + 1);
  }
  collected_ += escape_controls(text);
}

void Output::flush_if_full() {
  if (collected_.size() < kPieceSize) return;
  flush();
  poll_interrupt();
}

void Output::flush() {
  if (descriptor_ < 0) return;
  struct Drop {
    std::string& text;
    ~Drop() { text.clear(); }
  };
  const Drop drop{collected_};
  write_whole(descriptor_, collected_);
}

void Output::flush_quietly() {
  try {
    flush();
  } catch (const Error&) {
    // There is no better place to say it.
  }
}

}  // namespace vorlane
