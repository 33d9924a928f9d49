#pragma once

#include <string_view>

#include "cli/input.h"

namespace vorlane {

struct Shell;

// Runs one text of SQL, and writes its result and how long that took. False when something failed, which it
// has said. The source decides where these go.
bool run_statement(Shell& shell, std::string_view sql, const InputSource& source);

}  // namespace vorlane
