#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "mem/engine.h"

namespace vorlane {

// Both attach the region of that name, which they create when there is none, and return its id.
int64_t create_region(MemoryEngine& engine, std::string_view name, std::shared_ptr<Embedder> embedder);
int64_t create_encrypted_region(MemoryEngine& engine, std::string_view name,
                                std::shared_ptr<Embedder> embedder);

}  // namespace vorlane
