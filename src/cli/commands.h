#pragma once

#include <span>
#include <string_view>

#include "cli/shell.h"

namespace vorlane {

// One dot-command. The dispatcher, .help and completion read the same rows.
struct Command {
  std::string_view name, arguments, help;

  // What it throws becomes "Error: ..." among the messages, and a failure. Ctrl-C trips `interrupt_flag()`.
  DotOutcome (*run)(Shell& shell, CommandWords words);

  bool offered = true;  // by completion
};

std::span<const Command> dot_commands() noexcept;

// The words between runs of white space. Quotes have no meaning.
std::vector<std::string_view> split_command(std::string_view line);

// The line begins with its dot.
DotOutcome run_dot_command(Shell& shell, std::string_view line);

}  // namespace vorlane
