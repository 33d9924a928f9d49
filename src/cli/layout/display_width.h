#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace vorlane {

// How many cells of a terminal something takes: two for a wide character, none for a combining mark.
size_t display_width(char32_t scalar) noexcept;
size_t display_width(std::string_view line) noexcept;

// A text whose cells can be counted: a tab becomes the spaces up to its stop, every other control character
// but the line feed an escape.
std::string to_printable(std::string_view text);

}  // namespace vorlane
