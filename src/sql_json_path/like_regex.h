#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/result.h"

namespace re2 {
class RE2;
}

namespace vorlane {

// A compiled pattern of like_regex. Any thread may match with it.
using LikeRegexPattern = std::shared_ptr<const re2::RE2>;

// Why there is no such pattern.
struct LikeRegexRefusal {
  std::string message;  // empty when the pattern itself is at fault
};

// The flags are letters: i for any letter case, s for a . that matches a line feed, m for ^ and $ at every
// line, q for a pattern that stands for itself.
Result<LikeRegexPattern, LikeRegexRefusal> build_like_regex_pattern(std::string_view pattern,
                                                                    std::string_view flags);

// Whether the pattern matches anywhere in the text. The time is linear in its length.
bool like_regex_matches(const LikeRegexPattern& pattern, std::string_view text);

}  // namespace vorlane
