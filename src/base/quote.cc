#include "base/quote.h"

#include <fmt/format.h>
#include <unicode/uchar.h>

#include <iterator>

#include "base/characters.h"
#include "base/utf8.h"

namespace vorlane {
namespace {

// Newer characters do not, also where ICU knows them: a recorded request that quotes one must be found again
// on every system.
bool prints(char32_t scalar) {
  if (scalar == ' ') return true;
  if (kCharacters[scalar].is(kNewer)) return false;
  switch (u_charType(static_cast<UChar32>(scalar))) {
    case U_CONTROL_CHAR:
    case U_FORMAT_CHAR:
    case U_SURROGATE:
    case U_PRIVATE_USE_CHAR:
    case U_UNASSIGNED:
    case U_LINE_SEPARATOR:
    case U_PARAGRAPH_SEPARATOR:
    case U_SPACE_SEPARATOR:
      return false;
    default:
      return true;
  }
}

std::string control_escape(uint32_t control) {
  if (control == '\t') return "\\t";
  if (control == '\n') return "\\n";
  if (control == '\r') return "\\r";
  return control < 0x80 ? fmt::format("\\x{:02X}", control) : fmt::format("\\u{:04X}", control);
}

}  // namespace

std::string debug_quote(std::string_view text) {
  std::string quoted = "\"";
  while (!text.empty()) {
    const Scalar next = decode_scalar(text);
    switch (next.value) {
      case '"':
        quoted += "\\\"";
        break;
      case '\\':
        quoted += "\\\\";
        break;
      case '\t':
        quoted += "\\t";
        break;
      case '\r':
        quoted += "\\r";
        break;
      case '\n':
        quoted += "\\n";
        break;
      case 0:
        quoted += "\\0";
        break;
      default:
        if (!is_utf8(text.substr(0, next.length)))
          for (const char byte : text.substr(0, next.length))
            fmt::format_to(std::back_inserter(quoted), "\\x{:02X}", static_cast<uint8_t>(byte));
        else if (prints(next.value))
          quoted += text.substr(0, next.length);
        else
          fmt::format_to(std::back_inserter(quoted), "\\u{{{:x}}}", static_cast<uint32_t>(next.value));
    }
    text.remove_prefix(next.length);
  }
  return quoted += '"';
}

std::string debug_quote_list(std::span<const std::string> texts) {
  std::string list = "[";
  for (const std::string& text : texts) list += (list.size() > 1 ? ", " : "") + debug_quote(text);
  return list += ']';
}

std::string escape_controls(std::string_view text) {
  std::string escaped;
  while (!text.empty()) {
    const Scalar next = decode_scalar(text);
    if (u_charType(static_cast<UChar32>(next.value)) == U_CONTROL_CHAR)
      escaped += control_escape(next.value);
    else
      escaped += text.substr(0, next.length);
    text.remove_prefix(next.length);
  }
  return escaped;
}

}  // namespace vorlane
