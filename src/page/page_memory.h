#pragma once

#include <cstddef>

namespace vorlane {

// Room for one Page. Each thread keeps a few that it no longer needs for the next time.
inline constexpr size_t kPageMemorySize = 8168;

void* take_page_memory();
void give_page_memory(void* memory) noexcept;

}  // namespace vorlane
