#pragma once

#include <span>
#include <string>
#include <string_view>

#include "base/stop_check.h"
#include "llm/completion.h"
#include "llm/error.h"

namespace vorlane {

// Something that a client decides about a request on its own.
struct WireDefault {
  std::string_view key;
  std::string_view value;
};

// Ties a recorded call to where it went and how it was put. Neither the key nor the model is part of it.
struct ClientIdentity {
  // Slashes at the end of the endpoint do not count; the order of the defaults does.
  static ClientIdentity of(std::string_view provider, std::string_view endpoint,
                           std::span<const WireDefault> defaults);

  // That of all clients that send nothing anywhere.
  static ClientIdentity in_process();

  JsonValue to_json() const;

  friend bool operator==(const ClientIdentity&, const ClientIdentity&) = default;

  std::string provider;
  std::string endpoint_sha256;
  std::string wire_defaults_sha256;
};

// One language model. Whoever uses it shares it through a std::shared_ptr, and any thread may call it. What
// is not overridden is as it should be for a model in this process.
class LlmClient {
 public:
  virtual ~LlmClient() = default;

  // Waits for the answer, and asks only once. Throws an LlmError, or what `check` throws.
  virtual CompletionResponse complete(const CompletionRequest& request, const StopCheck& check) = 0;

  virtual std::string_view model_id() const = 0;
  virtual ClientIdentity client_identity() const { return ClientIdentity::in_process(); }

  // Whether the provider enforces a request's `output_schema`.
  virtual bool supports_strict_output_schema() const { return false; }

  virtual uint64_t count_tokens(std::span<const Message> messages) const { return estimate_tokens(messages); }
};

std::string_view without_trailing_slashes(std::string_view url) noexcept;

}  // namespace vorlane
