#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/slot_file.h"
#include "mem/embedding_model.h"
#include "sql/connection/connection.h"

namespace vorlane {

// A row of `memory_regions`.
struct RegionRow {
  std::string name;
  int64_t id = 0;
  EmbeddingModel model;
  bool encrypted = false;
  std::optional<uint32_t> key_slot;
  std::optional<uint64_t> key_generation;
  Value metadata;  // JSON as a text, or NULL; it is parsed by those who ask for the re-embed mark

  std::optional<KeyRef> key() const;  // nothing unless the row names slot and generation
  std::string atom_table() const;
};

// The columns that the decoders below expect.
inline constexpr std::string_view kSelectRegionRows =
    "SELECT name, id, embedding_dim, embedding_metric, model_id, encrypted, rsk_slot, rsk_gen, "
    "CAST(metadata AS TEXT) FROM memory_regions";

RegionRow decode_region_row(const Row& row);
RegionRow decode_region_row_without_key(const Row& row);  // for those who report a damaged key and go on

std::optional<RegionRow> region_row_by_name(Connection& connection, std::string_view folded_name);
RegionRow existing_region_row(Connection& connection, std::string_view folded_name);  // or `RegionNotFound`
std::optional<RegionRow> region_row_by_id(Connection& connection, int64_t id);
std::vector<RegionRow> all_region_rows(Connection& connection);

void insert_region_row(Connection& connection, const RegionRow& row);  // without metadata

}  // namespace vorlane
