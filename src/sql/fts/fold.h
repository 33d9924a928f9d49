#pragma once

#include <string>
#include <string_view>

#include "base/cancel.h"
#include "base/secret.h"

namespace vorlane {

inline bool is_ascii(std::string_view text) noexcept {
  unsigned char seen = 0;
  for (const char c : text) seen |= static_cast<unsigned char>(c);
  return seen < 0x80;
}

// The text in lower case by Unicode's full mapping: a sigma that ends a word becomes the final one.
std::string lower_case(std::string_view text);

// The same for a private word, which takes the place of what `lower` held.
void lower_case_secret(std::string_view word, SecretBytes& lower);

// Phones and word processors write `Anna's` with it. The stemmer knows only the plain one.
inline constexpr std::string_view kTypographicApostrophe = "\u2019";

// The text with its compatibility characters replaced by what they stand for (NFKC).
std::string normalize_text(std::string_view text, const CancelFlag* cancel);

// The form in which words are compared: normalized, the apostrophe replaced by the plain one, then in lower
// case. Folded again it may change: a small letter can be one character with its accent where the capital is
// two.
std::string fold_text(std::string_view text, const CancelFlag* cancel);

// Writes a plain character wherever the text has this part.
void replace_each(std::string& text, std::string_view part, char plain);

}  // namespace vorlane
