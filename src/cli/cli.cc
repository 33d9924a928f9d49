#include "cli/cli.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "cli/arguments.h"
#include "cli/failure_text.h"
#include "cli/interrupt.h"
#include "cli/repl.h"
#include "cli/run_statement.h"
#include "cli/script.h"
#include "cli/shell.h"
#include "core/builder.h"
#include "core/lost_commit.h"

namespace vorlane {
namespace {

// Each step says what went wrong, and then gives false.

bool ask_for_passphrase(Shell& shell, Cli& cli) {
  if (isatty(STDIN_FILENO) != 1) {
    shell.error_output.say("Error: passphrase required (use --passphrase in non-interactive mode)\n");
    return false;
  }
  try {
    cli.passphrase = shell.terminal.read_passphrase("Enter passphrase: ");
    return true;
  } catch (const StorageError& error) {
    shell.error_output.say("Error reading passphrase: {}\n", error_cause(error));
    return false;
  }
}

// The passphrase is gone afterwards.
bool open_database(Shell& shell, Cli& cli) {
  if (!cli.database) {
    shell.error_output.say("Error: database path is required\nUsage: vorlanedb [OPTIONS] <DATABASE> [SQL]\n");
    return false;
  }
  if (!cli.passphrase && !ask_for_passphrase(shell, cli)) return false;
  try {
    const DatabaseBuilder builder = {.path = *cli.database, .passphrase = std::move(cli.passphrase)};
    shell.database = cli.create ? builder.create() : builder.open();
    if (const auto warning = lost_commit_warning(*shell.database))
      shell.error_output.say("Warning: {}\n", *warning);
    return true;
  } catch (const StorageError& error) {
    if (cli.create)
      shell.error_output.say("Error creating database: {}\n", error.full_text());
    else
      shell.error_output.say("Error opening database: {}\n", opening_failure_text(*cli.database, error));
    return false;
  }
}

bool choose_settings(Shell& shell, const Cli& cli) {
  const std::optional<OutputMode> mode = find_output_mode(cli.mode);
  if (!mode) {
    shell.error_output.say("Error: unknown output mode '{}'. Use: {}\n", cli.mode,
                           fmt::join(kOutputModeNames, ", "));
    return false;
  }
  shell.settings = {.mode = *mode, .null_value = cli.null_value, .headers = cli.header != "off"};
  return true;
}

// In other shells the argument may be a command, too, as in the jobs that make their backups at night.
bool run_argument(Shell& shell, const std::string& sql) {
  if (run_statement(shell, sql, kPipedInput)) return true;
  if (sql.starts_with('.'))
    shell.error_output.say("commands are read from a pipe, as in: echo .tables | vorlanedb notes.db\n");
  return false;
}

bool run(Shell& shell, Cli& cli) {
  if (!open_database(shell, cli) || !choose_settings(shell, cli)) return false;
  poll_interrupt();  // the derivation of the key does not look
  if (!cli.sql && isatty(STDIN_FILENO) == 1) {
    shell.settings.color = !cli.no_color;
    run_repl(shell, {cli.init, cli.cmd});
    return true;
  }
  shell.connection = std::make_unique<Connection>(shell.database);
  const bool succeeded = cli.sql ? run_argument(shell, *cli.sql) : run_piped_input(shell);
  if (was_interrupted()) return false;
  if (shell.connection->transaction_state().changes > 0) {  // as where a dump has lost its end
    shell.error_output.say(
        "Error: the input has ended before COMMIT, so the changes since BEGIN are undone\n");
    return false;
  }
  return succeeded;
}

}  // namespace

int cli_run(std::vector<std::string> arguments) {
  Result<Cli, EarlyExit> cli = parse_arguments(std::move(arguments));
  const SignalScope closed_pipes_are_errors(SIGPIPE, SIG_IGN);
  const InterruptScope interrupt;
  Shell shell;
  if (!cli) {
    const auto& [code, text] = cli.failure();
    (code == 0 ? shell.standard_output : shell.error_output).say("{}", text);
    return code;
  }
  try {
    return run(shell, *cli) ? 0 : 1;
  } catch (const std::exception& error) {
    shell.error_output.say("Error: {}\n", error.what());
    return 1;
  }
}

}  // namespace vorlane
