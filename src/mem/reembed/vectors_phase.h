#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "mem/region/region_write.h"

namespace vorlane {

// The part of a re-embedding during which the region's row names the old model. An embedder may take minutes
// for all atoms, so they go in pages, and a mark in the row tells how far the last write has come:
//
//   atoms 1 to 256      read; embedded without a lock; written, with the mark "done through 256"
//   atoms 257 to 512    likewise, and then the process is killed
//   the next call       begins with atom 513
//
// Each write first makes sure that row and mark are as the last one left them. It serves one thread and runs
// once.
class VectorsPhase {
 public:
  // The row has no mark, that of a repair, or that of this phase for the same target, after which it goes on.
  VectorsPhase(DatabaseCore& database, RegionRow row, Embedder& embedder, EmbeddingModel target);

  // Ends with the row on the target and the mark of the repair in it, and returns how many atoms it has given
  // new vectors. A failure before the first new vector leaves no mark of this phase. From its first write to
  // the end of this object the region counts as in use.
  uint64_t run();

 private:
  // An atom of a page, and what it is sealed with again.
  struct Item {
    int64_t id;
    Text text;
    Text payload = {};
    std::optional<WrappedKey> key = {};
  };
  struct Page {
    std::vector<Item> items;
    AtomsInUseGuard in_use;
  };

  void begin();
  void check_all_can_move(const RegionView& view) const;
  Page read_page() const;
  std::vector<Embedding> embed(std::span<const Item> items) const;
  void write_page(RegionWrite& write, std::span<const Item> items, std::span<const Embedding> vectors) const;
  void take_along_atoms_without_key(RegionWrite& write) const;
  std::string_view vector_column() const noexcept { return row_.encrypted ? "sealed" : "embedding"; }
  std::string copy_statement(const Connection& connection, std::string_view content,
                             std::string_view condition) const;
  void switch_model();
  void take_mark_back();

  template <class Work>
  void write_with_mark(const ReembedMark& mark, Work work);
  RegionRow unchanged_row(Connection& connection) const;

  DatabaseCore& database_;
  const RegionRow row_;  // as the run found it
  const RegionHandle region_;
  Embedder& embedder_;
  const EmbeddingModel target_;
  const std::string target_table_;
  std::optional<ReembedMark> mark_;  // what the row has now
  std::optional<RegionInUseGuard> in_use_;
};

}  // namespace vorlane
