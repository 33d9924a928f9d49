#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/secret.h"
#include "llm/client.h"
#include "llm/providers/http.h"

namespace vorlane {

// All in which the providers of chat completions differ.
struct ChatSettings {
  std::string provider;
  std::string model;
  std::string base_url;
  SecretBytes api_key;
  std::string max_tokens_field = "max_tokens";
  std::optional<std::string> reasoning_effort;  // sent with every request
  bool supports_seed = true;
  bool supports_request_effort = false;
  bool supports_strict_output_schema = false;
  bool estimate_cost = false;
};

// A model behind OpenAI's chat-completions protocol, which Gemini and Ollama speak too. It never changes.
class OpenAiCompatClient : public LlmClient {
 public:
  OpenAiCompatClient(ChatSettings settings, HttpAgent agent)
      : settings_(std::move(settings)), agent_(std::move(agent)) {}

  CompletionResponse complete(const CompletionRequest& request, const StopCheck& check) override;
  std::string_view model_id() const override { return settings_.model; }
  ClientIdentity client_identity() const override;
  bool supports_strict_output_schema() const override { return settings_.supports_strict_output_schema; }

 private:
  const ChatSettings settings_;
  const HttpAgent agent_;
};

}  // namespace vorlane
