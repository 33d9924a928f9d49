#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/text.h"

namespace vorlane {

// Why a language model gave no answer. The client can be asked again after any of these. What a server wrote
// may stand in what(), which therefore has its control characters escaped.
class LlmError : public Error {
 public:
  enum Kind : uint8_t {
    Unsupported,  // the client cannot express the request, and has sent nothing
    Backend,      // an answer came, but is of no use
    Http,         // the status was not one of success
    Transport,    // no status came
  };

  LlmError(Kind kind, std::string_view message) : LlmError(kind, message, 0, std::nullopt) {}

  static LlmError http(uint16_t status, std::string_view body, std::optional<uint64_t> retry_after) {
    return LlmError(Http, body, status, retry_after);
  }

  Kind kind() const noexcept { return kind_; }

  // As it came, without the words that what() puts before it. Of an Http error, the body.
  const Text& message() const noexcept { return message_; }

  // Of an Http error only. The hint is in seconds.
  uint16_t status() const noexcept { return status_; }
  std::optional<uint64_t> retry_after() const noexcept { return retry_after_; }

  // Whether the request was refused before it could cost anything.
  bool pre_dispatch() const noexcept { return kind_ == Unsupported; }

  // Whether the model may have worked for it: who got no answer pays for none.
  bool may_have_cost() const noexcept { return kind_ == Backend; }

  // Whether the same request may succeed later.
  bool retryable() const noexcept {
    return kind_ == Transport || (kind_ == Http && (status_ == 429 || status_ / 100 == 5));
  }

 private:
  LlmError(Kind kind, std::string_view message, uint16_t status, std::optional<uint64_t> retry_after);

  Kind kind_;
  Text message_;
  uint16_t status_;
  std::optional<uint64_t> retry_after_;
};

// The word under which a kind is recorded and shown to Python.
std::string_view to_string(LlmError::Kind kind);

}  // namespace vorlane
