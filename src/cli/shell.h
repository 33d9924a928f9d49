#pragma once

#include <unistd.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "cli/editor/terminal.h"
#include "cli/input.h"
#include "cli/layout/settings.h"
#include "cli/output.h"
#include "sql/connection/connection.h"

namespace vorlane {

// Where something writes what it gives, and where it tells what goes wrong.
struct Streams {
  Output& results;
  Output& errors;
};

// What one run of the shell works with.
struct Shell {
  std::shared_ptr<DatabaseCore> database;
  std::unique_ptr<Connection> connection;
  ShellState settings;
  std::vector<std::string> read_stack;  // the files that .read is running, the innermost last

  Terminal terminal;
  Output standard_output{STDOUT_FILENO};
  Output error_output{STDERR_FILENO};
  std::optional<Output> output_file;    // of .output
  Output* messages = &standard_output;  // where the command that runs writes what it says

  Streams command_streams() { return {output_file ? *output_file : *messages, *messages}; }
  Streams statement_streams(const InputSource& source) {
    if (source.is_command) return command_streams();
    return {output_file ? *output_file : standard_output, error_output};
  }

  // Where it is told that the results could not be written.
  Output& errors_of_writing(const Streams& streams) {
    return &streams.errors == &streams.results ? error_output : streams.errors;
  }
};

// What a dot-command tells the loop that ran it.
struct DotOutcome {
  enum Kind : uint8_t {
    Done,
    Failed,      // it has said why
    Exit,        // leave the shell
    ExitFailed,  // the same, and something has failed
    Open,        // go on with the database at `path`
  };

  DotOutcome(Kind kind, std::string path = {}) : kind(kind), path(std::move(path)) {}  // NOLINT

  Kind kind;
  std::string path;
};

// What follows the name of a dot-command.
using CommandWords = std::span<const std::string_view>;

// Says why a command failed.
template <class... Fields>
DotOutcome fail(Shell& shell, fmt::format_string<Fields...> pattern, Fields&&... fields) {
  shell.messages->say(pattern, std::forward<Fields>(fields)...);
  return DotOutcome::Failed;
}

// Says what a command has done.
template <class... Fields>
DotOutcome succeed(Shell& shell, fmt::format_string<Fields...> pattern, Fields&&... fields) {
  shell.messages->say(pattern, std::forward<Fields>(fields)...);
  return DotOutcome::Done;
}

}  // namespace vorlane
