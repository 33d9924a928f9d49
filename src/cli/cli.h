#pragma once

#include <string>
#include <vector>

namespace vorlane {

// Runs the shell on the standard streams of the process, and gives its exit code. The first argument is the
// name of the program. Signal handlers and the terminal are as before when it returns.
int cli_run(std::vector<std::string> arguments);

}  // namespace vorlane
