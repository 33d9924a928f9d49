#pragma once

#include <cstdint>
#include <variant>

#include "llm/completion.h"
#include "llm/error.h"

namespace vorlane {

// What came of one call to a model.
using LlmOutcome = std::variant<CompletionResponse, LlmError>;

CompletionResponse response_or_throw(LlmOutcome outcome);

// As a trace has it, such as "ToolUse".
std::string_view finish_reason_name(FinishReason reason);

// The form in which a trace keeps it.
JsonValue outcome_json(const LlmOutcome& outcome, uint32_t attempt);

// Makes the best of any document, since anybody can write a trace.
LlmOutcome read_outcome(const JsonValue& recorded);

}  // namespace vorlane
