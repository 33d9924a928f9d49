#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "sql/parser/statement_scanner.h"

namespace vorlane {

// Where statements and dot-commands come from, with all that depends on it.
struct InputSource {
  bool splits_statements = true;  // a line with a dot is a command in the middle of a statement, too
  bool is_command = false;        // what statements write goes where the output of a dot-command goes
  bool paints_errors = false;
  std::string_view run_time_label = "Run Time: ";  // empty: no time is told
  std::string_view place = {};                     // as .open names it, which is refused there
};

// An argument counts as a pipe, --cmd as the terminal.
inline constexpr InputSource kTerminalInput = {.splits_statements = false, .paints_errors = true};
inline constexpr InputSource kPipedInput = {.place = "in piped input"};
inline constexpr InputSource kReadInput = {
    .is_command = true, .run_time_label = "\nRun Time: ", .place = "inside .read"};
inline constexpr InputSource kInitInput = {.run_time_label = ""};

// One thing to run, without white space around it.
struct InputEntry {
  enum Kind : uint8_t { Statement, DotCommand };

  Kind kind;
  std::string_view text;
};

// Makes statements and dot-commands of lines. The lexer says where a statement ends, so whatever stands in
// quotes or in a comment is never taken for a command, and stays as it is.
class InputReader {
 public:
  explicit InputReader(const InputSource& source) noexcept : source_(source) {}

  // Takes a line without its line feed, and gives what is whole with it. That lasts until the next call, and
  // no longer than the line.
  std::optional<InputEntry> read_line(std::string_view line);

  bool is_within_statement() const noexcept { return !scanner_.is_whole(); }

  // The statement that has begun; empty when there is none.
  std::string_view unfinished() const noexcept;

 private:
  bool takes_commands() const noexcept;

  InputSource source_;
  bool is_at_start_ = true;
  StatementScanner scanner_;
  std::string lines_;     // since the scanner was last between statements
  bool has_end_ = false;  // of a statement, among them
};

// Calls `visit` for each line, without its line feed, until that returns false. The last line needs none.
void for_each_line(std::string_view text, const std::function<bool(std::string_view)>& visit);

// Reads what comes next from a file, a pipe or a terminal, and gives its size; 0 is the end. Ctrl-C ends the
// wait with `Interrupted`.
size_t read_interruptibly(int descriptor, std::span<char> buffer);

// All of a file or a pipe, which must be UTF-8. Failures are StorageErrors.
std::string read_text_file(const std::string& path);

}  // namespace vorlane
