#pragma once

#include <functional>
#include <optional>
#include <string_view>

#include "vector/reports.h"

namespace vorlane {

struct Session;

// What the methods of Connection with these names do.
std::optional<AnnCacheStatus> ann_cache_status(const Session& session, std::string_view table,
                                               std::string_view column);
std::function<AnnManifest()> build_ann_index(Session& session, std::string_view table,
                                             std::string_view column);

}  // namespace vorlane
