#include "json/write.h"

#include <algorithm>

namespace vorlane {
namespace {

// Polls before each piece of at most 8 KiB.
class PollingSink {
 public:
  explicit PollingSink(const CancelFlag* cancel) : cancel_(cancel) {}

  void push_back(char byte) { append(std::string_view(&byte, 1)); }
  void append(std::string_view bytes) {
    while (!bytes.empty()) {
      if (left_ == 0) {
        poll_cancel(cancel_);
        left_ = kPiece;
      }
      const std::string_view piece = bytes.substr(0, left_);
      text_.append(piece);
      left_ -= piece.size();
      bytes.remove_prefix(piece.size());
    }
  }

  std::string take() { return std::move(text_); }

 private:
  static constexpr size_t kPiece = 8192;

  std::string text_;
  const CancelFlag* cancel_;
  size_t left_ = 0;  // bytes until the next poll
};

// Keeps no more than `limit` bytes, in a std::string or SecretBytes.
template <class Buffer>
class LimitedSink {
 public:
  explicit LimitedSink(size_t limit) : limit_(limit) {}

  void push_back(char byte) {
    if (has_room(1)) text_.push_back(byte);
  }
  void append(std::string_view bytes) {
    if (has_room(bytes.size())) text_.insert(text_.end(), bytes.begin(), bytes.end());
  }
  bool full() const { return full_; }

  Buffer take() { return std::move(text_); }

 private:
  bool has_room(size_t bytes) {
    full_ = full_ || bytes > limit_ - text_.size();
    return !full_;
  }

  Buffer text_;
  size_t limit_;
  bool full_ = false;  // something did not fit
};

template <class Buffer>
std::optional<Buffer> render_within(const JsonValue& value, size_t limit) {
  LimitedSink<Buffer> sink(limit);
  write_json_compact(value, sink);
  if (sink.full()) return std::nullopt;
  return sink.take();
}

std::string render(const JsonValue& value, JsonLayout layout, const CancelFlag* cancel) {
  if (cancel == nullptr) {
    std::string text;
    JsonWriter(text, layout).write(value);
    return text;
  }
  PollingSink sink(cancel);
  JsonWriter(sink, layout).write(value);
  return sink.take();
}

}  // namespace

std::string render_json_text(const JsonValue& value, const CancelFlag* cancel) {
  return render(value, JsonLayout::Compact, cancel);
}

SecretBytes render_secret_json(const JsonValue& value) {
  SecretBytes text;
  SecretSink sink(text);
  write_json_compact(value, sink);
  return text;
}

std::string render_json_pretty(const JsonValue& value, const CancelFlag* cancel) {
  return render(value, JsonLayout::Pretty, cancel);
}

std::optional<std::string> render_json_within(const JsonValue& value, size_t limit) {
  return render_within<std::string>(value, limit);
}

std::optional<SecretBytes> render_secret_json_within(const JsonValue& value, size_t limit) {
  return render_within<SecretBytes>(value, limit);
}

}  // namespace vorlane
