#pragma once

#include <string_view>

namespace vorlane {

class MemoryEngine;

// Gives a region whose vectors are right the id of the model that really made them. Another id than it had
// detaches it. It refuses a region that is in use or is being re-embedded.
void reclassify_region(MemoryEngine& engine, std::string_view name, std::string_view model_id);

}  // namespace vorlane
