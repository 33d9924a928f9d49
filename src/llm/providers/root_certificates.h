#pragma once

#include <string_view>

namespace vorlane {

// The public root certificates of the machine that built the library, as PEM.
std::string_view root_certificates() noexcept;

}  // namespace vorlane
