#include "cli/editor/keys.h"

#include <string_view>

#include "base/utf8.h"
#include "cli/editor/terminal.h"

namespace vorlane {
namespace {

using K = KeyPress;

constexpr std::string_view kPasteBegin = "\x1b[200~", kPasteEnd = "\x1b[201~";

struct Binding {
  std::string_view bytes;
  KeyPress::Kind kind;
};

// Terminals differ in what they send for one key.
constexpr Binding kBindings[] = {
    {"\r", K::Enter},
    {"\n", K::Enter},
    {"\t", K::Complete},
    {"\x7f", K::Backspace},
    {"\001", K::Home},           // Ctrl-A
    {"\002", K::Left},           // Ctrl-B
    {"\003", K::Interrupt},      // Ctrl-C
    {"\004", K::DeleteOrEnd},    // Ctrl-D
    {"\005", K::End},            // Ctrl-E
    {"\006", K::Right},          // Ctrl-F
    {"\007", K::CancelSearch},   // Ctrl-G
    {"\010", K::Backspace},      // Ctrl-H
    {"\013", K::CutToEnd},       // Ctrl-K
    {"\014", K::ClearScreen},    // Ctrl-L
    {"\016", K::Down},           // Ctrl-N
    {"\020", K::Up},             // Ctrl-P
    {"\022", K::Search},         // Ctrl-R
    {"\024", K::Transpose},      // Ctrl-T
    {"\025", K::CutToHome},      // Ctrl-U
    {"\027", K::CutWordLeft},    // Ctrl-W
    {"\031", K::PutBack},        // Ctrl-Y
    {"\032", K::Suspend},        // Ctrl-Z
    {"\033b", K::WordLeft},      // Alt-B
    {"\033d", K::CutWordRight},  // Alt-D
    {"\033f", K::WordRight},     // Alt-F
    {"\033[A", K::Up},
    {"\033OA", K::Up},
    {"\033[B", K::Down},
    {"\033OB", K::Down},
    {"\033[C", K::Right},
    {"\033OC", K::Right},
    {"\033[D", K::Left},
    {"\033OD", K::Left},
    {"\033[1;5C", K::WordRight},
    {"\033[1;5D", K::WordLeft},
    {"\033[H", K::Home},
    {"\033OH", K::Home},
    {"\033[1~", K::Home},
    {"\033[7~", K::Home},
    {"\033[F", K::End},
    {"\033OF", K::End},
    {"\033[4~", K::End},
    {"\033[8~", K::End},
    {"\033[3~", K::Delete},
};

// Adds the next byte, if one follows at once: a lone Escape must not wait for the next key.
bool continue_key(Terminal& terminal, std::string& bytes) {
  const std::optional<char> next = terminal.wait_briefly() ? terminal.read_byte() : std::nullopt;
  if (next) bytes += *next;
  return next.has_value();
}

void read_escape_sequence(Terminal& terminal, std::string& bytes) {
  if (!continue_key(terminal, bytes) || (bytes.back() != '[' && bytes.back() != 'O')) return;
  const auto is_parameter = [](char byte) { return byte >= ' ' && byte < '@'; };
  while (continue_key(terminal, bytes) && is_parameter(bytes.back())) {
  }
}

void read_character(Terminal& terminal, std::string& bytes) {
  const auto first = static_cast<unsigned char>(bytes[0]);
  const size_t length = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : first >= 0xC0 ? 2 : 1;
  while (bytes.size() < length && continue_key(terminal, bytes)) {
  }
}

// Terminals send the line ends of a pasted text as carriage returns.
KeyPress read_paste(Terminal& terminal) {
  std::string text;
  for (char before = 0; !text.ends_with(kPasteEnd);) {
    const std::optional<char> byte = terminal.read_byte();
    if (!byte) return {K::Closed};
    if (*byte != '\n' || before != '\r') text += *byte == '\r' ? '\n' : *byte;
    before = *byte;
  }
  text.resize(text.size() - kPasteEnd.size());
  return {K::Text, to_utf8_lossy(text)};
}

}  // namespace

KeyPress read_key(Terminal& terminal) {
  const std::optional<char> first = terminal.read_byte();
  if (!first) return {K::Closed};
  std::string bytes(1, *first);
  *first == '\x1b' ? read_escape_sequence(terminal, bytes) : read_character(terminal, bytes);
  if (bytes == kPasteBegin) return read_paste(terminal);
  for (const Binding& binding : kBindings)
    if (binding.bytes == bytes) return {binding.kind};
  if (static_cast<unsigned char>(*first) < ' ' || !is_utf8(bytes)) return {K::None};
  return {K::Text, bytes};
}

}  // namespace vorlane
