#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "json/value.h"
#include "mem/embedding_model.h"
#include "mem/tables/region_row.h"

namespace vorlane {

// Stands in the metadata of a region from the beginning of a re-embedding to its end.
struct ReembedMark {
  enum Phase : uint8_t {
    Vectors,  // the row names the old model; atoms move to the table of the new one, lowest id first
    Repair,   // the row names the new model; the similarity edges are woven anew
  };

  // Its members in the metadata.
  static constexpr const char* kModel = "reembed_to_model";
  static constexpr const char* kDim = "reembed_to_dim";
  static constexpr const char* kMetric = "reembed_to_metric";
  static constexpr const char* kDoneThrough = "reembed_done_through";
  static constexpr const char* kPhase = "reembed_phase";
  static constexpr const char* kMembers[] = {kModel, kDim, kMetric, kDoneThrough, kPhase};

  EmbeddingModel target;
  int64_t done_through = 0;  // the highest id that has its new vector
  Phase phase = Vectors;

  bool operator==(const ReembedMark&) const = default;
};

JsonObject parse_region_metadata(const RegionRow& row);

// A mark that is damaged is `Invalid`, never absent.
std::optional<ReembedMark> read_reembed_mark(const RegionRow& row);

// Both take the row as the caller's transaction has it, and keep the other members of its metadata.
void write_reembed_mark(Connection& connection, const RegionRow& row, const ReembedMark& mark);
void clear_reembed_mark(Connection& connection, const RegionRow& row);

// A mark in its repair phase must name the model that the row names.
void check_repair_mark(const RegionRow& row);

// Only re-embedding itself works on a region with a mark.
enum class AcceptedMark : uint8_t { None, Repair, Any };

// Refuses a region with another mark.
void check_reembed_mark(const RegionRow& row, AcceptedMark accepted);

// The tables in which the region can have atoms: its own, and the one that a re-embedding moves them to.
// Those that do not exist are left out.
std::vector<std::string> region_atom_tables(const Connection& connection, const RegionRow& row);

}  // namespace vorlane
