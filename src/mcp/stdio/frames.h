#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <string_view>

#include "base/secret.h"
#include "json/value.h"
#include "mcp/stdio/serve.h"

namespace vorlane {

// Messages travel one a line. They hold private texts, so every buffer here is wiped.

// Cuts what comes from a descriptor into lines. It belongs to one thread.
class FrameReader {
 public:
  FrameReader(int input, uint64_t frame_limit) : input_(input), frame_limit_(frame_limit) {}

  // The next line without its end; nothing when the input has ended. Throws `Error`.
  std::optional<SecretBytes> next();

 private:
  bool refill();

  const int input_;
  const uint64_t frame_limit_;
  SecretBytes buffer_ = SecretBytes(8192);
  std::string_view unread_;  // in buffer_
};

// Writes replies to a descriptor, each whole. Any thread may call it.
class ReplyWriter {
 public:
  ReplyWriter(int output, const StdioLimits& limits) : output_(output), limits_(limits) {}

  // False when the output has failed, now or earlier. `when_due` is called just before the bytes go out, when
  // no other reply can come before them any more.
  [[nodiscard]] bool write(const JsonValue& reply, const std::function<void()>& when_due = [] {});

 private:
  SecretBytes encode_frame(const JsonValue& reply) const;

  const int output_;
  const StdioLimits limits_;
  std::mutex mutex_;  // held while a line is written
  bool broken_ = false;
};

}  // namespace vorlane
