#include "llm/providers/select.h"

#include "base/environment.h"
#include "base/parse_unsigned.h"
#include "llm/mock.h"
#include "llm/prices.h"
#include "llm/providers/anthropic.h"
#include "llm/providers/chat_completions.h"

namespace vorlane {
namespace {

constexpr uint64_t kDefaultTimeoutSeconds = 120;

HttpAgent build_http_agent() {
  const std::string_view seconds = find_variable("VORLANE_AI_LLM_TIMEOUT_SECS").value_or("");
  return HttpAgent(parse_unsigned<uint64_t>(seconds).value_or(kDefaultTimeoutSeconds));
}

SecretBytes require_provider_env(const std::string& variable, const std::string& provider) {
  const std::optional<std::string_view> value = find_variable(variable);
  if (!value) throw ProviderError("llm provider '" + provider + "' requires " + variable + " to be set");
  return to_secret(*value);
}

std::shared_ptr<LlmClient> claude(std::string model) {
  SecretBytes key = require_provider_env("ANTHROPIC_API_KEY", "claude");
  return std::make_shared<ClaudeClient>(std::move(model), "https://api.anthropic.com/v1/messages",
                                        std::move(key), build_http_agent());
}

std::shared_ptr<LlmClient> chat_client(ChatSettings settings) {
  return std::make_shared<OpenAiCompatClient>(std::move(settings), build_http_agent());
}

std::shared_ptr<LlmClient> openai(const std::string& model) {
  return chat_client(
      {.provider = "openai",
       .model = model,
       .base_url = std::string(find_variable("OPENAI_BASE_URL").value_or("https://api.openai.com/v1")),
       .api_key = require_provider_env("OPENAI_API_KEY", "openai"),
       .max_tokens_field = "max_completion_tokens",
       .supports_request_effort = model_family(model) != ModelFamily::Other,
       .supports_strict_output_schema = true,
       .estimate_cost = true});
}

std::shared_ptr<LlmClient> gemini(const std::string& model) {
  const std::string effort(trim_white_space(find_variable("VORLANE_GEMINI_REASONING_EFFORT").value_or("")));
  return chat_client({.provider = "gemini",
                      .model = model,
                      .base_url = "https://generativelanguage.googleapis.com/v1beta/openai",
                      .api_key = require_provider_env("GEMINI_API_KEY", "gemini"),
                      .reasoning_effort = effort.empty() ? std::nullopt : std::optional(effort),
                      .supports_seed = false,
                      .estimate_cost = true});
}

std::shared_ptr<LlmClient> ollama(const std::string& model) {
  return chat_client(
      {.provider = "ollama",
       .model = model,
       .base_url = std::string(find_variable("OLLAMA_BASE_URL").value_or("http://localhost:11434/v1")),
       .api_key = to_secret("ollama")});
}

std::shared_ptr<LlmClient> mock() {
  return std::make_shared<MockLlmClient>(std::vector<LlmOutcome>{CompletionResponse{.content = "mock"}});
}

}  // namespace

std::shared_ptr<LlmClient> llm_client_for_provider(std::string_view provider, std::string_view model) {
  if (provider == "claude") return claude(std::string(model));
  if (provider == "openai") return openai(std::string(model));
  if (provider == "gemini") return gemini(std::string(model));
  if (provider == "ollama") return ollama(std::string(model));
  if (provider == "mock") return mock();
  throw ProviderError("unknown llm provider '" + std::string(provider) +
                      "' (valid: mock, claude, openai, ollama, gemini)");
}

std::shared_ptr<LlmClient> llm_client_from_env(const std::string& prefix, std::string_view default_provider,
                                               std::string_view default_model) {
  return llm_client_for_provider(find_variable(prefix + "_PROVIDER").value_or(default_provider),
                                 find_variable(prefix + "_MODEL").value_or(default_model));
}

}  // namespace vorlane
