#pragma once

#include "cli/shell.h"

namespace vorlane {

// Shows the audit log, but no entry that is not authentic; or says how much of it is.
DotOutcome run_audit_command(Shell& shell, CommandWords words);

}  // namespace vorlane
