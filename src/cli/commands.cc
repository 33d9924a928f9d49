#include "cli/commands.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>

#include "base/ascii.h"
#include "base/parse_unsigned.h"
#include "base/utf8.h"
#include "cli/audit_command.h"
#include "cli/failure_text.h"
#include "cli/interrupt.h"
#include "cli/maintenance_commands.h"
#include "cli/schema_commands.h"
#include "cli/script.h"
#include "cli/sync_commands.h"
#include "core/audit/format.h"
#include "core/database.h"
#include "core/key_admin.h"
#include "io/durable_file.h"

namespace vorlane {
namespace {

const Command* find_command(std::string_view name) {
  const auto found = std::ranges::find(dot_commands(), name, &Command::name);
  return found == dot_commands().end() ? nullptr : &*found;
}

DotOutcome show_help(Shell& shell, CommandWords words) {
  if (words.empty()) {
    for (const Command& command : dot_commands())
      shell.messages->print("{:<16} {:<12} {}\n", command.name, command.arguments, command.help);
    return DotOutcome::Done;
  }
  const std::string name = fmt::format("{}{}", words[0].starts_with('.') ? "" : ".", words[0]);
  const Command* command = find_command(name);
  if (command == nullptr) return fail(shell, "Unknown command: {}\n", name);
  return succeed(shell, "{} {}  -- {}\n", command->name, command->arguments, command->help);
}

DotOutcome quit(Shell&, CommandWords) { return DotOutcome::Exit; }

DotOutcome ask_to_open(Shell& shell, CommandWords words) {
  if (words.empty()) return fail(shell, "Usage: .open PATH\n");
  if (shell.connection->in_transaction()) return fail(shell, "Error: COMMIT or ROLLBACK first\n");
  return {DotOutcome::Open, std::string(words[0])};
}

// --- Settings.

DotOutcome set_mode(Shell& shell, CommandWords words) {
  if (words.empty()) return succeed(shell, "Current mode: {}\n", output_mode_name(shell.settings.mode));
  const std::optional<OutputMode> mode = find_output_mode(words[0]);
  if (!mode) return fail(shell, "Unknown mode: {}. Use: {}\n", words[0], fmt::join(kOutputModeNames, ", "));
  shell.settings.mode = *mode;
  return DotOutcome::Done;
}

DotOutcome set_switch(Shell& shell, CommandWords words, std::string_view name, bool& setting) {
  if (words.empty() || (words[0] != "on" && words[0] != "off"))
    return fail(shell, "Usage: {} on|off\n", name);
  setting = words[0] == "on";
  return DotOutcome::Done;
}

DotOutcome set_headers(Shell& shell, CommandWords words) {
  return set_switch(shell, words, ".headers", shell.settings.headers);
}
DotOutcome set_timer(Shell& shell, CommandWords words) {
  return set_switch(shell, words, ".timer", shell.settings.timer);
}
DotOutcome set_changes(Shell& shell, CommandWords words) {
  return set_switch(shell, words, ".changes", shell.settings.changes);
}

DotOutcome set_null_value(Shell& shell, CommandWords words) {
  if (words.empty()) return succeed(shell, "Current null display: \"{}\"\n", shell.settings.null_value);
  shell.settings.null_value = words[0];
  return DotOutcome::Done;
}

DotOutcome set_widths(Shell& shell, CommandWords words) {
  std::vector<uint64_t> widths;
  for (const std::string_view word : words) {
    const auto width = parse_unsigned<uint64_t>(word);
    if (!width) return fail(shell, "Error: '{}' is not a valid width\n", word);
    widths.push_back(*width);
  }
  shell.settings.widths = std::move(widths);
  return words.empty() ? succeed(shell, "Column widths reset.\n") : DotOutcome::Done;
}

// Whoever may not read the database may not read what comes out of it either.
File open_output_file(const Shell& shell, const std::string& path) {
  if (!path_exists(path))
    return File::create(path, O_WRONLY, rights_taken_from(shell.database->path(), path));
  // A link may lead to where nothing is yet. A named pipe opens only when it has a reader, and the system
  // would wait for one beyond Ctrl-C.
  for (;; pause_briefly()) {
    try {
      return File::open(path, O_WRONLY | O_CREAT | O_TRUNC | O_NOCTTY | O_NONBLOCK,
                        File::kForOwner.permissions);
    } catch (const StorageError& error) {
      std::error_code absent;
      if (error.io_error().code != ENXIO || !std::filesystem::is_fifo(path, absent)) throw;
    }
  }
}

DotOutcome set_output(Shell& shell, CommandWords words) {
  if (words.empty()) {
    shell.output_file.reset();
    return succeed(shell, "Output: stdout\n");
  }
  const std::string path(words[0]);
  try {
    std::error_code absent;
    const bool is_pipe_or_device = std::filesystem::is_other(path, absent);
    if (!is_pipe_or_device) check_may_overwrite(*shell.database, path);
    shell.output_file = Output(open_output_file(shell, path));
  } catch (const StorageError& error) {
    return fail(shell, "Error opening output file: {}\n", error_cause(error));
  }
  return succeed(shell, "Output: {}\n", path);
}

constexpr Command kCommands[] = {
    {".help", "[CMD]", "Show help for dot-commands", show_help},
    {".quit", "", "Exit the shell", quit},
    {".exit", "", "Exit the shell", quit},
    {".tables", "", "List all tables", show_tables},
    {".schema", "[TABLE]", "Show CREATE TABLE statement", show_schema},
    {".indexes", "[TABLE]", "Show indexes", show_indexes},
    {".mode", "MODE", "Set output mode (box/table/csv/json/line)", set_mode},
    {".headers", "on|off", "Toggle column headers", set_headers},
    {".nullvalue", "STRING", "Set NULL display string", set_null_value},
    {".timer", "on|off", "Toggle query timing", set_timer},
    {".changes", "on|off", "Toggle 'N row(s) affected' display", set_changes},
    {".stats", "", "Show database statistics", show_statistics},
    {".backup", "PATH", "Create a hot backup", back_up_database},
    {".compact", "PATH", "Compact database to a new file", compact_database},
    {".verify", "", "Run integrity check", verify_database},
    {".upgrade", "", "Upgrade the file to the authenticated slot format (one-way)", upgrade_database, false},
    {".audit", "[verify]", "Show or verify audit log", run_audit_command},
    {".rekey", "", "Change database passphrase", rekey_database},
    {".dump", "[TABLE]", "Dump CREATE + INSERT statements", dump_tables},
    {".read", "FILE", "Execute SQL from a file", read_script},
    {".open", "PATH", "Open a different database", ask_to_open},
    {".output", "[FILE]", "Redirect output to file (no arg = stdout)", set_output},
    {".width", "N...", "Set column widths for box/table mode", set_widths},
    {".sync", "HOST:PORT KEY", "Push tables to a remote peer", sync_command},
    {".listen", "[PORT] KEY", "Listen for one incoming sync", listen_command},
    {".keygen", "", "Generate a sync key", show_new_sync_key},
    {".nodeid", "", "Show this database's node ID", show_node_id},
};

}  // namespace

std::span<const Command> dot_commands() noexcept { return kCommands; }

std::vector<std::string_view> split_command(std::string_view line) {
  std::vector<std::string_view> words;
  size_t begin = 0;
  for (size_t at = 0; at <= line.size();) {
    const Scalar next = at < line.size() ? decode_scalar(line.substr(at)) : Scalar{' ', 1};
    if (is_white_space(next.value)) {
      if (at > begin) words.push_back(line.substr(begin, at - begin));
      begin = at + next.length;
    }
    at += next.length;
  }
  return words;
}

DotOutcome run_dot_command(Shell& shell, std::string_view line) {
  const std::vector<std::string_view> words = split_command(line);
  const std::string name = ascii_lower(words.front());
  const Command* command = find_command(name);
  if (command == nullptr)
    return fail(shell, "Unknown command: {}. Use .help for available commands.\n", name);
  try {
    DotOutcome outcome = command->run(shell, CommandWords(words).subspan(1));
    shell.messages->flush_quietly();
    return outcome;
  } catch (const std::exception& error) {
    return fail(shell, "Error: {}\n", failure_text(error));
  }
}

}  // namespace vorlane
