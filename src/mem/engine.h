#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string_view>

#include "core/database.h"
#include "mem/embedder.h"
#include "mem/region/region_cache.h"

namespace vorlane {

// How recall uses a reranker.
struct Reranking {
  enum Strategy : uint8_t {
    Rrf,      // its ranking is fused with that of recall
    Replace,  // its scores are the relevance
  };

  std::shared_ptr<Reranker> reranker;  // null: there is none
  Strategy strategy = Rrf;
  float rrf_k = 20;
};

// What the operations on memories share for one database, which it keeps open; they are functions over it.
// `open_memory_engine` makes it. Any thread may call it.
class MemoryEngine {
 public:
  explicit MemoryEngine(std::shared_ptr<DatabaseCore> database);

  DatabaseCore& database() const noexcept { return *database_; }
  RegionCache& regions() const noexcept { return *regions_; }

  Reranking reranking() const;
  void set_reranking(Reranking reranking);

 private:
  std::unique_lock<std::mutex> lock() const;  // refuses a forked child

  const std::shared_ptr<DatabaseCore> database_;
  const std::shared_ptr<RegionCache> regions_;  // the database knows it as an observer

  mutable std::mutex mutex_;
  Reranking reranking_;
};

// The attached region of that name, in any letter case, as the engine knows it: the frames find out whether
// it still is so. Throws `Interrupted` first of all, then `RegionNotFound` or `RegionNotAttached`.
RegionHandle resolve_region(MemoryEngine& engine, std::string_view name);

}  // namespace vorlane
