#include "cli/repl.h"

#include <filesystem>

#include "base/utf8.h"
#include "cli/commands.h"
#include "cli/editor/history.h"
#include "cli/editor/read_line.h"
#include "cli/editor/sql_helper.h"
#include "cli/failure_text.h"
#include "cli/interrupt.h"
#include "cli/run_statement.h"
#include "cli/schema_commands.h"
#include "cli/script.h"
#include "core/builder.h"
#include "core/lost_commit.h"
#include "sql/schema/table_schema.h"

namespace vorlane {
namespace {

SqlHelper completion_names(const Connection& connection) {
  SqlHelper names = {.tables = sorted_table_names(connection)};
  for (const Command& command : dot_commands())
    if (command.offered) names.commands.push_back(command.name);
  for (const std::string& name : names.tables)
    if (const TablePtr table = connection.table_schema(name))
      for (const TableColumn& column : table->columns) names.columns.push_back(column.name);
  std::ranges::sort(names.columns);
  names.columns.erase(std::ranges::unique(names.columns).begin(), names.columns.end());
  return names;
}

class Repl {
 public:
  Repl(Shell& shell, const StartUp& start_up) : shell_(shell), start_up_(start_up) {}

  void run() {
    const std::optional<std::string> history_path = find_history_path();
    if (history_path) history_.load(*history_path);
    try {
      if (begin_session(shell_.database))
        while (!wants_exit_) read_and_run();
    } catch (const StorageError& error) {
      shell_.error_output.say("Error: {}\n", error_cause(error));
    }
    if (history_path) history_.save(*history_path);
  }

 private:
  // The session before goes only when there is a new one.
  bool begin_session(std::shared_ptr<DatabaseCore> database) {
    try {
      shell_.connection = std::make_unique<Connection>(database);
    } catch (const SqlError& error) {
      shell_.error_output.say("Error opening connection: {}\n", error.what());
      return false;
    }
    shell_.database = std::move(database);
    const InterruptScope interrupt;
    if (start_up_.init_file) run_init_file(shell_, *start_up_.init_file);
    if (start_up_.command && !was_interrupted()) run_start_up_command(trim_white_space(*start_up_.command));
    return true;
  }

  void run_start_up_command(std::string_view text) {
    if (text.starts_with('.'))
      run_dot_command(shell_, text);
    else
      run_statement(shell_, text, kTerminalInput);
  }

  std::string_view prompt() const {
    if (reader_.is_within_statement()) return "   ...> ";
    return shell_.connection->in_transaction() ? "vorlane*> " : "vorlane> ";
  }

  // What was pasted may be many lines. Ctrl-C drops those that have not run yet.
  void read_and_run() {
    const InterruptScope interrupt;
    const TypedText typed =
        read_line(shell_.terminal, prompt(), history_, completion_names(*shell_.connection));
    wants_exit_ = typed.kind == TypedText::EndOfInput;
    if (typed.kind == TypedText::Entered) {
      for_each_line(typed.text + '\n', [this](std::string_view line) {
        history_.add(line);
        if (const std::optional<InputEntry> entry = reader_.read_line(line)) run(*entry);
        return !wants_exit_ && !was_interrupted();
      });
    }
    if (typed.kind == TypedText::Interrupted || was_interrupted()) reader_ = InputReader(kTerminalInput);
  }

  void run(const InputEntry& entry) {
    if (entry.kind == InputEntry::Statement) {
      run_statement(shell_, entry.text, kTerminalInput);
      return;
    }
    const DotOutcome outcome = run_dot_command(shell_, entry.text);
    wants_exit_ = outcome.kind == DotOutcome::Exit || outcome.kind == DotOutcome::ExitFailed;
    if (outcome.kind == DotOutcome::Open) open_other(outcome.path);
  }

  void open_other(const std::string& path) {
    SecretBytes passphrase;
    try {
      passphrase = shell_.terminal.read_passphrase("Enter passphrase: ");
    } catch (const StorageError& error) {
      return shell_.error_output.say("Error: {}\n", error_cause(error));
    }
    try {
      begin_session(open_database(path, std::move(passphrase)));
      if (const auto warning = lost_commit_warning(*shell_.database))
        shell_.error_output.say("Warning: {}\n", *warning);
    } catch (const StorageError& error) {
      shell_.error_output.say("Error opening {}: {}\n", path, opening_failure_text(path, error));
    }
  }

  // The one that is open has its file locked, also against this process.
  std::shared_ptr<DatabaseCore> open_database(const std::string& path, SecretBytes passphrase) const {
    std::error_code absent;
    if (!std::filesystem::equivalent(path, shell_.database->path(), absent))
      return DatabaseBuilder{.path = path, .passphrase = std::move(passphrase)}.open();
    if (!shell_.database->verify_passphrase(view(passphrase)))
      throw StorageError(StorageError::BadPassphrase);
    return shell_.database;
  }

  Shell& shell_;
  const StartUp& start_up_;
  History history_;
  InputReader reader_{kTerminalInput};
  bool wants_exit_ = false;
};

}  // namespace

void run_repl(Shell& shell, const StartUp& start_up) { Repl(shell, start_up).run(); }

}  // namespace vorlane
