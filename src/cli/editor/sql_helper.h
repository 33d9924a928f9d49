#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace vorlane {

// What may take the place of the text from `begin` up to the cursor.
struct Completions {
  size_t begin = 0;
  std::vector<std::string> candidates;
};

// The words that the line editor offers beside the keywords of SQL, each list in the order in which it does.
struct SqlHelper {
  Completions complete(std::string_view line, size_t cursor) const;

  std::vector<std::string_view> commands;
  std::vector<std::string> tables;
  std::vector<std::string> columns;
};

// The line with the escape sequences that colour keywords, strings, numbers and dot-commands.
std::string highlight(std::string_view line);

// Letters, digits and the underscore, of any script.
bool is_word_character(char32_t scalar) noexcept;

}  // namespace vorlane
