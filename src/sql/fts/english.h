#pragma once

#include <span>
#include <string_view>

namespace vorlane {

// What the English configuration knows about words. They must be in lower case.

// Whether it is too common to search for.
bool is_stop_word(std::string_view word) noexcept;

// The part that a word shares with its other forms. It is written over the word, and never longer.
std::string_view stem_english(std::span<char> word);

}  // namespace vorlane
