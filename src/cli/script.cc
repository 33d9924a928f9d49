#include "cli/script.h"

#include <algorithm>
#include <filesystem>

#include "base/utf8.h"
#include "cli/commands.h"
#include "cli/input.h"
#include "cli/interrupt.h"
#include "cli/run_statement.h"
#include "core/audit/format.h"

namespace vorlane {
namespace {

constexpr size_t kMaxReadDepth = 32;

// Runs the lines of one script and remembers how that went.
class Script {
 public:
  Script(Shell& shell, const InputSource& source) : shell_(shell), source_(source), reader_(source) {}

  // False when the script has ended before the text.
  bool run_lines(std::string_view text) {
    for_each_line(text, [this](std::string_view line) {
      if (const std::optional<InputEntry> entry = reader_.read_line(line)) run(*entry);
      return goes_on();
    });
    return goes_on();
  }

  std::string_view unfinished() const noexcept { return reader_.unfinished(); }
  bool failed() const noexcept { return failed_; }
  bool wants_exit() const noexcept { return wants_exit_; }

 private:
  bool goes_on() const noexcept { return !wants_exit_ && !was_interrupted(); }

  void run(const InputEntry& entry) {
    if (entry.kind == InputEntry::Statement)
      failed_ |= !run_statement(shell_, entry.text, source_);
    else
      follow(run_dot_command(shell_, entry.text));
  }

  void follow(const DotOutcome& outcome) {
    failed_ |= outcome.kind != DotOutcome::Done && outcome.kind != DotOutcome::Exit;
    wants_exit_ = outcome.kind == DotOutcome::Exit || outcome.kind == DotOutcome::ExitFailed;
    if (outcome.kind != DotOutcome::Open) return;
    shell_.statement_streams(source_).errors.say("Error: .open is unavailable {} ({})\n", source_.place,
                                                 outcome.path);
  }

  Shell& shell_;
  const InputSource& source_;
  InputReader reader_;
  bool failed_ = false;
  bool wants_exit_ = false;
};

// Runs each line as soon as it has come: the other end may wait for the answer.
void run_standard_input(Script& script) {
  std::string waiting, piece(64 * 1024, '\0');
  while (const size_t size = read_interruptibly(STDIN_FILENO, piece)) {
    const std::string_view received(piece.data(), size);
    const size_t whole = received.rfind('\n') + 1;  // 0 when there is none
    if (whole > 0) {
      if (!script.run_lines(waiting.append(received.substr(0, whole)))) return;
      waiting.clear();
    }
    waiting += received.substr(whole);
  }
  script.run_lines(waiting);
}

// What tells whether a file is being read already. A pipe such as /dev/stdin has no other path than that.
std::string resolve_script_path(const std::string& path) {
  std::error_code error, absent;
  const std::string resolved = std::filesystem::canonical(system_path(path), error);
  if (!error) return resolved;
  if (std::filesystem::exists(path, absent)) return path;
  throw StorageError(StorageError::Io, IoError::from_errno(error.value()));
}

DotOutcome run_script_text(Shell& shell, const std::string& path, std::string_view text) {
  struct Pop {
    std::vector<std::string>& stack;
    ~Pop() { stack.pop_back(); }
  };
  shell.read_stack.push_back(path);
  const Pop pop{shell.read_stack};

  Script script(shell, kReadInput);
  script.run_lines(text);
  if (script.wants_exit()) return script.failed() ? DotOutcome::ExitFailed : DotOutcome::Exit;
  if (was_interrupted() && script.failed()) return DotOutcome::Failed;
  poll_interrupt();
  if (!script.unfinished().empty()) return fail(shell, "Error: incomplete SQL at end of .read input\n");
  return script.failed() ? DotOutcome::Failed : DotOutcome::Done;
}

// What it says goes with the results, and what it asks for is ignored.
void run_init_command(Shell& shell, std::string_view line) {
  Output said;
  Output* const messages = std::exchange(shell.messages, &said);
  run_dot_command(shell, line);
  shell.messages = messages;
  if (said.text().empty()) return;
  const Streams streams = shell.statement_streams(kInitInput);
  try {
    streams.results.print("{}\n", to_utf8_lossy(said.text()));
    streams.results.flush();
  } catch (const Error& error) {
    streams.errors.say("Error writing output: {}\n", error.what());
  }
}

}  // namespace

bool run_piped_input(Shell& shell) {
  Script script(shell, kPipedInput);
  try {
    run_standard_input(script);
  } catch (const StorageError& error) {
    shell.error_output.say("Error reading stdin: {}\n", error_cause(error));
    return false;
  }
  if (was_interrupted()) return false;
  const bool last_ran = script.unfinished().empty() || run_statement(shell, script.unfinished(), kPipedInput);
  return last_ran && !script.failed();
}

// The whole file is read first: so nothing of it runs unless all of it is text, and it cannot grow meanwhile.
DotOutcome read_script(Shell& shell, CommandWords words) {
  if (words.empty()) return fail(shell, "Usage: .read FILE\n");
  std::string path, text;
  try {
    path = resolve_script_path(std::string(words[0]));
  } catch (const StorageError& error) {
    return fail(shell, "Error resolving file: {}\n", error_cause(error));
  }
  if (std::ranges::count(shell.read_stack, path) > 0)
    return fail(shell, "Error: recursive .read detected: {}\n", path);
  if (shell.read_stack.size() == kMaxReadDepth)
    return fail(shell, "Error: .read nesting exceeds {} files\n", kMaxReadDepth);
  try {
    text = read_text_file(path);
  } catch (const StorageError& error) {
    return fail(shell, "Error reading file: {}\n", error_cause(error));
  }
  return run_script_text(shell, path, text);
}

void run_init_file(Shell& shell, const std::string& path) {
  std::string text;
  try {
    text = read_text_file(path);
  } catch (const StorageError&) {
    return;
  }
  InputReader reader(kInitInput);
  for_each_line(text, [&](std::string_view line) {
    const std::optional<InputEntry> entry = reader.read_line(line);
    if (entry && entry->kind == InputEntry::Statement) run_statement(shell, entry->text, kInitInput);
    if (entry && entry->kind == InputEntry::DotCommand) run_init_command(shell, entry->text);
    return !was_interrupted();
  });
}

}  // namespace vorlane
