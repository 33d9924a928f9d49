#include "cli/input.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "base/ascii.h"
#include "base/huge_pages.h"
#include "base/utf8.h"
#include "cli/interrupt.h"
#include "io/file.h"

namespace vorlane {

namespace {

constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

// A digit behind the dot makes it a number.
bool looks_like_command(std::string_view line) noexcept {
  return line.starts_with('.') && (line.size() == 1 || !is_ascii_digit(line[1]));
}

}  // namespace

std::optional<InputEntry> InputReader::read_line(std::string_view line) {
  if (std::exchange(is_at_start_, false) && line.starts_with(kByteOrderMark))
    line.remove_prefix(kByteOrderMark.size());
  const std::string_view trimmed = trim_white_space(line);
  if (trimmed.empty() && !scanner_.is_in_quotes_or_comment()) return std::nullopt;
  if (looks_like_command(trimmed) && takes_commands()) return InputEntry{InputEntry::DotCommand, trimmed};

  if (scanner_.is_whole()) {
    lines_.clear();
    has_end_ = false;
  }
  lines_.append(line) += '\n';
  if (!scanner_.read_line(line).empty()) has_end_ = true;
  if (!scanner_.is_whole() || !has_end_) return std::nullopt;
  return InputEntry{InputEntry::Statement, trim_white_space(lines_)};
}

std::string_view InputReader::unfinished() const noexcept {
  return is_within_statement() ? trim_white_space(lines_) : std::string_view();
}

bool InputReader::takes_commands() const noexcept {
  return source_.splits_statements ? !scanner_.is_in_quotes_or_comment() : scanner_.is_whole();
}

void for_each_line(std::string_view text, const std::function<bool(std::string_view)>& visit) {
  for (size_t begin = 0; begin < text.size();) {
    const size_t end = std::min(text.find('\n', begin), text.size());
    if (!visit(text.substr(begin, end - begin))) return;
    begin = end + 1;
  }
}

size_t read_interruptibly(int descriptor, std::span<char> buffer) {
  for (;;) {
    poll_interrupt();
    if (!wait_briefly(descriptor, POLLIN)) continue;
    const ssize_t size = ::read(descriptor, buffer.data(), buffer.size());
    if (size >= 0) return static_cast<size_t>(size);
    if (errno != EINTR && errno != EAGAIN) throw StorageError::last_io_error();
  }
}

std::string read_text_file(const std::string& path) {
  // Opening a named pipe would wait for its writer, and nothing could end that.
  const File file = File::open(path, O_RDONLY | O_NONBLOCK | O_NOCTTY);
  std::string text, piece(256 * 1024, '\0');
  if (file.is_regular()) reserve_huge_pages(text, file.size());
  while (const size_t size = read_interruptibly(file.descriptor(), piece)) text.append(piece, 0, size);
  if (!is_utf8(text)) throw StorageError::io("stream did not contain valid UTF-8");
  return text;
}

}  // namespace vorlane
