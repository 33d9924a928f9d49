#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace vorlane {

class Embedder;
class MemoryEngine;

// What one call did; an earlier one that stopped does not count.
struct ReembedReport {
  uint64_t atoms_migrated = 0;
  std::string model_id = {};
  bool ann_rebuilt = false;  // the vector index of a plaintext region was stored anew
  uint64_t similarity_edges_rewoven = 0;
  uint64_t similarity_edges_cleared = 0;
};

// Moves a region to the embedder's model and attaches it to that embedder. Every atom gets a new vector from
// its text and keeps all else; the edges of similarity policies are made anew. The region need not be
// attached, and must not be in use or have an atom without text.
//
// From the first new vector to the end, every other operation refuses the region. After a failure or a crash
// in between, the same call goes on where that one stopped. It passes over atoms whose keys were lost since:
// if they come back, they have their old vectors.
ReembedReport reembed_region(MemoryEngine& engine, std::string_view name, std::shared_ptr<Embedder> embedder);

}  // namespace vorlane
