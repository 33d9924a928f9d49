#pragma once

#include <cstdint>
#include <string>

namespace vorlane {

// What somebody did at the keyboard, by what it means to the line editor.
struct KeyPress {
  enum Kind : uint8_t {
    None,  // a key without a meaning
    Text,  // a character, or all that was pasted
    Enter,
    Complete,
    Left,
    Right,
    WordLeft,
    WordRight,
    Home,
    End,
    Up,
    Down,
    Backspace,
    Delete,
    DeleteOrEnd,  // the end of the input where nothing is typed
    CutToHome,
    CutToEnd,
    CutWordLeft,
    CutWordRight,
    PutBack,  // what was cut last
    Transpose,
    Search,
    CancelSearch,
    ClearScreen,
    Suspend,
    Interrupt,
    Closed,  // the terminal is gone
  };

  Kind kind = None;
  std::string text;  // UTF-8
};

class Terminal;

// Waits for the next key, and decodes it as bash and psql do. The terminal must be in raw mode.
KeyPress read_key(Terminal& terminal);

}  // namespace vorlane
