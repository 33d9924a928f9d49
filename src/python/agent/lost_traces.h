#pragma once

#include "ai/error.h"

namespace vorlane {

// Raises the exception for an error that has lost traces: with the calls as `recovery`, and with what kept
// them from being written as `storage_error`.
[[noreturn]] void raise_with_lost_traces(const AgentError& error);

}  // namespace vorlane
