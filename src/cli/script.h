#pragma once

#include <string>

#include "cli/shell.h"

namespace vorlane {

// Lines that nobody types. A failure does not end them, Ctrl-C does.

// Standard input, to its end. False when something failed.
bool run_piped_input(Shell& shell);

// The command .read.
DotOutcome read_script(Shell& shell, CommandWords words);

// The file of --init. One that cannot be read is passed over.
void run_init_file(Shell& shell, const std::string& path);

}  // namespace vorlane
