#pragma once

#include "cli/shell.h"

namespace vorlane {

// The commands that look after the file. DatabaseCore does the work; these say how it went.
DotOutcome show_statistics(Shell& shell, CommandWords words);
DotOutcome back_up_database(Shell& shell, CommandWords words);
DotOutcome compact_database(Shell& shell, CommandWords words);
DotOutcome verify_database(Shell& shell, CommandWords words);
DotOutcome upgrade_database(Shell& shell, CommandWords words);
DotOutcome rekey_database(Shell& shell, CommandWords words);

}  // namespace vorlane
