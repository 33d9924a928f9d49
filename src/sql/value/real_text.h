#pragma once

#include <string>

namespace vorlane {

// A REAL as SQL shows it, never with an exponent: whole numbers with all their digits and ".0", others with
// the shortest digits that read back as the same number.
std::string format_real(double value);

}  // namespace vorlane
