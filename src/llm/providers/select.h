#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/error.h"
#include "llm/client.h"

namespace vorlane {

// There is no provider of that name, or the environment lacks its key.
class ProviderError : public Error {
 public:
  using Error::Error;
};

// A new client of "claude", "openai", "gemini", "ollama" or "mock", with the key, the address and the time
// limit that the environment has now. It sends nothing.
std::shared_ptr<LlmClient> llm_client_for_provider(std::string_view provider, std::string_view model);

// The same for what the variables PREFIX_PROVIDER and PREFIX_MODEL say, where they are set.
std::shared_ptr<LlmClient> llm_client_from_env(const std::string& prefix, std::string_view default_provider,
                                               std::string_view default_model);

}  // namespace vorlane
