#pragma once

#include "cli/layout/settings.h"
#include "sql/value/result.h"

namespace vorlane {

class Output;

// Lays out a result in whole lines, perhaps none. Fails as Output::flush() does; the caller flushes the rest.
void format_rows(const ExecutionResult& result, const ShellState& settings, Output& output);

}  // namespace vorlane
