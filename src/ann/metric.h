#pragma once

#include <cstdint>

namespace vorlane {

// How far apart two vectors are. The numbers are stored.
enum class Metric : uint8_t { L2, Inner, Cosine };

}  // namespace vorlane
