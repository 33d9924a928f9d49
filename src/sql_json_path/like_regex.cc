#include "sql_json_path/like_regex.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "base/utf8.h"

namespace vorlane {
namespace {

// What a pattern may use for itself and for the states it meets while matching.
constexpr int64_t kMaxPatternMemory = 1 << 20;

// In the path language \b is a backspace; the engine takes it for the edge of a word.
std::string translate(std::string_view pattern) {
  std::string translated;
  for (size_t i = 0; i < pattern.size(); ++i) {
    if (pattern[i] != '\\' || i + 1 == pattern.size()) {
      translated += pattern[i];
      continue;
    }
    ++i;
    if (pattern[i] == 'b')
      translated += "\\x08";
    else
      translated.append({'\\', pattern[i]});
  }
  return translated;
}

// Every version of RE2 takes a group written (?P<name>...), and only newer ones (?<name>...). A path that is
// stored must mean the same to all.
bool has_newer_group(const RE2& compiled) {
  return std::ranges::any_of(compiled.NamedCapturingGroups(), [&](const auto& group) {
    return compiled.pattern().find("(?P<" + group.first + '>') == std::string::npos;
  });
}

}  // namespace

Result<LikeRegexPattern, LikeRegexRefusal> build_like_regex_pattern(std::string_view pattern,
                                                                    std::string_view flags) {
  RE2::Options options;
  options.set_log_errors(false);
  options.set_max_mem(kMaxPatternMemory);
  bool literal = false;
  bool every_line = false;
  for (size_t i = 0; i < flags.size(); ++i) {
    switch (flags[i]) {
      case 'i':
        options.set_case_sensitive(false);
        break;
      case 's':
        options.set_dot_nl(true);
        break;
      case 'm':
        every_line = true;
        break;
      case 'q':
        literal = true;
        break;
      case 'x':
        return LikeRegexRefusal{"XQuery \"x\" flag (expanded regular expressions) is not implemented"};
      default:
        return LikeRegexRefusal{fmt::format("Unrecognized flag character \"{}\" in LIKE_REGEX predicate.",
                                            flags.substr(i, decode_scalar(flags.substr(i)).length))};
    }
  }
  // Not every version of RE2 takes a std::string_view as a whole.
  const std::string expression =
      literal ? RE2::QuoteMeta({pattern.data(), pattern.size()}) : translate(pattern);
  auto compiled = std::make_shared<const RE2>((every_line ? "(?m)" : "") + expression, options);
  if (!compiled->ok() || has_newer_group(*compiled)) return LikeRegexRefusal{};
  return LikeRegexPattern(std::move(compiled));
}

bool like_regex_matches(const LikeRegexPattern& pattern, std::string_view text) {
  return RE2::PartialMatch({text.data(), text.size()}, *pattern);
}

}  // namespace vorlane
