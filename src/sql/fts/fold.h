#pragma once

#include <string>
#include <string_view>

#include "base/cancel.h"

namespace vorlane {

// The text in lower case by Unicode's full mapping: a sigma that ends a word becomes the final one.
std::string lower_case(std::string_view text);

// The form in which words are compared: compatibility characters replaced by what they stand for (NFKC), then
// lower case.
std::string fold_text(std::string_view text, const CancelFlag* cancel);

}  // namespace vorlane
