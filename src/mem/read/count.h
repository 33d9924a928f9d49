#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace vorlane {

class DatabaseCore;
class MemoryEngine;
class RegionView;

// How many live atoms a region has: all of them, or those of one kind. None is opened.
uint64_t count(MemoryEngine& engine, std::string_view region, std::optional<std::string_view> kind = {});
uint64_t count_without_model(DatabaseCore& database, std::string_view region);
uint64_t count_live_atoms(const RegionView& view,
                          std::optional<std::string_view> kind = {});  // within a frame

}  // namespace vorlane
