#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/secret.h"
#include "base/stop_check.h"

namespace vorlane {

// How long an exchange may take, and each of its phases. A limit of zero is over at once.
struct HttpLimits {
  using Seconds = std::chrono::duration<double>;

  static HttpLimits for_timeout(uint64_t seconds) noexcept;

  Seconds overall;
  Seconds connect;
  Seconds send_request;
  Seconds receive_response;  // the status and the headers
  Seconds receive_body;
};

struct HttpSettings {
  HttpLimits limits;
  std::string trusted_certificates;  // PEM; empty: the public roots that are built in
  std::string proxy;                 // empty: none
  std::string no_proxy;              // the hosts that are reached without it
};

struct HttpHeader {
  std::string_view name;
  std::string_view value;
};

struct HttpResponse {
  uint16_t status = 0;
  std::string content_type;
  std::string retry_after;                  // the first header of that name; empty where there is none
  SecretBytes body;                         // decoded
  std::optional<std::string> body_failure;  // why the body is not whole
};

inline constexpr size_t kMaxHttpBody = 10 << 20;

// One POST over a connection of its own. A redirect is an answer like any other: following it would hand key
// and conversation to another host. Throws an LlmError of kind Transport when no status came, and what
// `check` throws.
HttpResponse post(const HttpSettings& settings, const std::string& url, std::span<const HttpHeader> headers,
                  std::string_view body, const StopCheck& check);

}  // namespace vorlane
