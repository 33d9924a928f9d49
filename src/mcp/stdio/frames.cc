#include "mcp/stdio/frames.h"

#include <unistd.h>

#include <cerrno>

#include "base/storage_error.h"
#include "json/members.h"
#include "json/write.h"
#include "mcp/rpc.h"

namespace vorlane {
namespace {

bool write_all(int output, std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t written = ::write(output, bytes.data(), bytes.size());
    if (written > 0)
      bytes.remove_prefix(written);
    else if (written == 0 || errno != EINTR)
      return false;
  }
  return true;
}

}  // namespace

std::optional<SecretBytes> FrameReader::next() {
  SecretBytes frame;
  while (!unread_.empty() || refill()) {
    const std::string_view piece = unread_.substr(0, unread_.find('\n'));
    if (piece.size() > frame_limit_ - frame.size())
      throw Error("stdio frame exceeds " + std::to_string(frame_limit_) + " bytes");
    SecretSink(frame).append(piece);
    unread_.remove_prefix(piece.size());
    if (unread_.empty()) continue;
    unread_.remove_prefix(1);
    if (view(frame).ends_with('\r')) frame.pop_back();
    return frame;
  }
  if (!frame.empty()) throw Error("stdio frame ended before newline delimiter");
  return std::nullopt;
}

// A read that a signal interrupts is not repeated: that is how Ctrl-C ends the server. An input that was
// never open is an empty one.
bool FrameReader::refill() {
  const ssize_t count = ::read(input_, buffer_.data(), buffer_.size());
  if (count < 0 && errno != EBADF) throw Error(IoError::from_errno(errno).message());
  if (count <= 0) return false;
  unread_ = view(buffer_).substr(0, count);
  return true;
}

bool ReplyWriter::write(const JsonValue& reply, const std::function<void()>& when_due) {
  SecretBytes line = encode_frame(reply);
  line.push_back('\n');
  const std::lock_guard lock(mutex_);
  when_due();
  broken_ = broken_ || !write_all(output_, view(line));
  return !broken_;
}

// The error always fits, since the reader lets no long id pass.
SecretBytes ReplyWriter::encode_frame(const JsonValue& reply) const {
  if (std::optional<SecretBytes> text = render_secret_json_within(reply, limits_.reply_limit))
    return std::move(*text);
  const McpError too_long(
      McpError::Internal, "response exceeds stdio frame limit",
      JsonObject{{"hint", "narrow the query or lower its limit"}, {"maxFrameBytes", limits_.frame_limit}});
  return render_secret_json(jsonrpc_error(member_or_null(reply, "id"), too_long));
}

}  // namespace vorlane
