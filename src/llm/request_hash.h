#pragma once

#include <string>
#include <string_view>

#include "llm/completion.h"

namespace vorlane {

// The request with all its members, null for those that are absent, and its tools in the order of their
// names. Recorded calls are found by the hash of its text, so this form never changes.
JsonValue canonical_json(const CompletionRequest& request);

// SHA-256 of the model's id, a zero byte and the canonical text, in hexadecimal.
std::string request_hash(std::string_view model_id, const CompletionRequest& request);

}  // namespace vorlane
