#include "llm/embedded_json.h"

#include "json/read.h"

namespace vorlane {
namespace {

// From the first opening bracket to the one that closes it, of whichever kind; those in quotes do not count.
// Empty when there is none.
std::string_view first_bracketed_span(std::string_view text) {
  size_t begin = 0, depth = 0;
  bool quoted = false;
  for (size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (c == '"') {
      quoted = !quoted;
    } else if (quoted) {
      if (c == '\\') ++i;
    } else if (c == '[' || c == '{') {
      if (depth++ == 0) begin = i;
    } else if ((c == ']' || c == '}') && depth > 0 && --depth == 0) {
      return text.substr(begin, i + 1 - begin);
    }
  }
  return {};
}

}  // namespace

std::optional<JsonValue> read_embedded_json(std::string_view text) {
  auto parsed = read_secret_json(first_bracketed_span(text));
  return parsed ? std::optional(*std::move(parsed)) : std::nullopt;
}

}  // namespace vorlane
