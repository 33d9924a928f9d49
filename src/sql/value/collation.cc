#include "sql/value/collation.h"

#include <algorithm>

#include "base/ascii.h"

namespace vorlane {
namespace {

std::string_view without_trailing_spaces(std::string_view text) noexcept {
  while (text.ends_with(' ')) text.remove_suffix(1);
  return text;
}

std::weak_ordering compare_ignoring_case(std::string_view a, std::string_view b) noexcept {
  // UTF-8 sorts bytewise as its scalar values do, and folding changes single bytes only.
  const auto [in_a, in_b] =
      std::mismatch(a.begin(), a.begin() + std::min(a.size(), b.size()), b.begin(),
                    [](char x, char y) { return to_ascii_lower(x) == to_ascii_lower(y); });
  if (in_a == a.end() || in_b == b.end()) return a.size() <=> b.size();
  return static_cast<unsigned char>(to_ascii_lower(*in_a)) <=>
         static_cast<unsigned char>(to_ascii_lower(*in_b));
}

}  // namespace

const char* collation_debug_name(Collation collation) noexcept {
  constexpr const char* kNames[] = {"Binary", "NoCase", "Rtrim", "IntervalLength"};
  return kNames[static_cast<size_t>(collation)];
}

std::weak_ordering compare_text_collated(Collation collation, std::string_view a,
                                         std::string_view b) noexcept {
  switch (collation) {
    case Collation::NoCase:
      return compare_ignoring_case(a, b);
    case Collation::Rtrim:
      return without_trailing_spaces(a) <=> without_trailing_spaces(b);
    default:
      return a <=> b;
  }
}

Text collation_key_text(Collation collation, const Text& text) {
  switch (collation) {
    case Collation::NoCase:
      return Text(ascii_lower(text));
    case Collation::Rtrim:
      return text.view().ends_with(' ') ? Text(without_trailing_spaces(text)) : text;
    default:
      return text;
  }
}

}  // namespace vorlane
