#pragma once

#include <string_view>

namespace vorlane {

// What the English configuration knows about words. They must be in lower case.

// Whether it is too common to search for.
bool is_stop_word(std::string_view word) noexcept;

// The part that a word shares with its other forms, never longer than the word itself. The view is valid
// until the next call on this thread.
std::string_view stem_english(std::string_view word);

}  // namespace vorlane
