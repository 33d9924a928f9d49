#pragma once

#include <fmt/core.h>

#include <string>

namespace vorlane {

// The text of an error. Where whoever throws it has forgotten a field, that is the pattern: the error itself
// must not get lost over it.
std::string fill_error_text(const char* pattern, fmt::format_args fields);

}  // namespace vorlane
