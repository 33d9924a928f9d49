#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "json/value.h"
#include "llm/providers/exchange.h"

namespace vorlane {

// How one client reaches its provider. It never changes, so any thread may use it.
class HttpAgent {
 public:
  // Reads from the environment which proxy to use. Throws an LlmError when libcurl cannot be loaded.
  explicit HttpAgent(uint64_t timeout_seconds, std::string trusted_certificates = {});

  // The document of a successful answer; any other is an LlmError. It tries once. `api_key` is the secret
  // among the headers: where a server repeats it, the error does not.
  JsonValue post_json(const std::string& url, std::span<const HttpHeader> headers, const JsonValue& body,
                      std::string_view api_key, const StopCheck& check) const;

 private:
  HttpSettings settings_;
};

inline constexpr HttpHeader kJsonContentType = {"content-type", "application/json"};

}  // namespace vorlane
