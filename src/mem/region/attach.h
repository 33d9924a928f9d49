#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "mem/engine.h"
#include "mem/tables/reembed_mark.h"

namespace vorlane {

// Binds a stored region to an embedder of its model, and returns its id. One that is attached already keeps
// the embedder that it has.
int64_t attach_existing_region(MemoryEngine& engine, std::string_view name,
                               std::shared_ptr<Embedder> embedder,
                               AcceptedMark accepted = AcceptedMark::None);

// The steps of it that creating and dropping take as well. It is made before the life cycle of keys is
// locked, and called while it is: what it takes out of the cache ends with it.
class RegionBinder {
 public:
  RegionBinder(MemoryEngine& engine, std::string_view name);

  const std::string& name() const noexcept { return name_; }  // folded

  // The row of the region. What is attached under its name and does not fit it is let go.
  std::optional<RegionRow> find_row(Connection& connection);

  // After find_row(). Refuses an embedder of another model than the row's, and another encryption.
  void bind(const RegionRow& row, std::shared_ptr<Embedder> embedder, const EmbeddingModel& model,
            bool encrypted);

 private:
  void detach(const Region& region);

  MemoryEngine& engine_;
  const std::string name_;
  std::vector<Deferred> removed_;
};

}  // namespace vorlane
