#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "json/value.h"

namespace vorlane {

// Why a request gets an error as its reply. The client sees all of it.
class McpError : public Error {
 public:
  enum Code : int32_t {
    ParseError = -32700,
    InvalidRequest = -32600,
    MethodNotFound = -32601,
    InvalidParams = -32602,
    Internal = -32603,
    ResourceNotFound = -32002,
    UnsupportedVersion = -32022,
    Busy = -31998,
    RateLimited = -31999,
  };

  McpError(Code code, const std::string& message, JsonValue data = {})
      : Error(message), code_(code), message_(message), data_(std::move(data)) {}

  // All that a client learns of a failure that is not its own.
  static McpError internal() { return {Internal, "internal server error"}; }

  Code code() const noexcept { return code_; }
  const Text& message() const noexcept { return message_; }  // whole, where what() ends at a NUL
  const JsonValue& data() const noexcept { return data_; }   // null: there is none

 private:
  Code code_;
  Text message_;
  JsonValue data_;
};

// The largest integer that a client holds exactly when its numbers are doubles.
inline constexpr int64_t kMaxSafeInteger = (int64_t{1} << 53) - 1;

// The value of a whole number no further from 0 than that, however it is written: 5, 5.0 or 0.5e1.
std::optional<int64_t> safe_integer(const JsonValue& value);

// What ids are compared by: 12 and 12.0 are the same request, "12" is another.
struct RequestKey {
  bool is_string;
  Text text;

  auto operator<=>(const RequestKey&) const = default;
};

// Nothing for what is no valid id.
std::optional<RequestKey> request_key_of(const JsonValue& id);

// The id that a reply to the message carries: its own as it came, or null when it has no valid one.
JsonValue request_id_parse(const JsonValue& message);

// For the members that a message need not have.
inline bool is_absent_or(const JsonValue& object, std::string_view key, JsonValue::Kind kind) {
  const JsonValue* member = object.find(key);
  return member == nullptr || member->kind() == kind;
}

// Why a message is neither a request nor a notification, its id aside.
std::optional<std::string_view> find_envelope_fault(const JsonValue& message);

JsonValue jsonrpc_result(JsonValue id, JsonObject result);
JsonValue jsonrpc_error(JsonValue id, const McpError& error);

// Writes one line to standard error, which clients keep for whoever runs the server.
void tell_operator(std::string_view line);

}  // namespace vorlane
