#pragma once

#include <optional>
#include <string>

namespace vorlane {

struct Shell;

// What runs before the first prompt, and again on every database that .open opens.
struct StartUp {
  std::optional<std::string> init_file;
  std::optional<std::string> command;
};

// Serves somebody at a terminal until he leaves. The shell has its database, and no connection yet.
void run_repl(Shell& shell, const StartUp& start_up);

}  // namespace vorlane
