#pragma once

#include <string>
#include <string_view>

#include "base/secret.h"
#include "llm/client.h"
#include "llm/providers/http.h"

namespace vorlane {

// A model behind Anthropic's Messages API. It never changes.
class ClaudeClient : public LlmClient {
 public:
  ClaudeClient(std::string model, std::string endpoint, SecretBytes api_key, HttpAgent agent)
      : model_(std::move(model)),
        endpoint_(std::move(endpoint)),
        api_key_(std::move(api_key)),
        agent_(std::move(agent)) {}

  CompletionResponse complete(const CompletionRequest& request, const StopCheck& check) override;
  std::string_view model_id() const override { return model_; }
  ClientIdentity client_identity() const override;
  bool supports_strict_output_schema() const override { return true; }

  // The two halves of `complete`, before and after the exchange.
  static JsonValue build_request(const CompletionRequest& request, std::string_view model);
  static CompletionResponse read_response(const JsonValue& answer, std::string_view model);

 private:
  const std::string model_;
  const std::string endpoint_;
  const SecretBytes api_key_;
  const HttpAgent agent_;
};

}  // namespace vorlane
