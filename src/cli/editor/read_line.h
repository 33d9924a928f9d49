#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace vorlane {

class History;
class Terminal;
struct SqlHelper;

// How the editing at one prompt ended.
struct TypedText {
  enum Kind : uint8_t { Entered, Interrupted, EndOfInput };

  Kind kind;
  std::string text;  // what was entered: a line, or several that were pasted
};

// Lets somebody edit a line. The terminal is in raw mode only meanwhile, so that Ctrl-C sends its signal
// while the line runs. A failure of the terminal is a StorageError.
TypedText read_line(Terminal& terminal, std::string_view prompt, History& history, const SqlHelper& helper);

}  // namespace vorlane
