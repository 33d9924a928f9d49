#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "mem/atoms/atom_hit.h"

namespace vorlane {

class DatabaseCore;
class MemoryEngine;
class RegionView;

// Reading live atoms without ranking them. None of these counts as an access, and what they return is charged
// to the budget of the output. Those without a model need no engine, and no region attached to one.

struct FetchQuery {
  std::optional<std::string> kind = {};
  std::optional<JsonValue> payload_filter = {};  // what a payload must contain
  std::optional<int64_t> after_id = {};
  std::optional<int64_t> created_from = {};
  std::optional<int64_t> created_before = {};
  uint64_t limit = 100;
  bool newest = false;  // the last that match instead of the first
};

// Always in the order of their ids.
std::vector<AtomHit> fetch(MemoryEngine& engine, std::string_view region, const FetchQuery& query);
std::vector<AtomHit> fetch_without_model(DatabaseCore& database, std::string_view region,
                                         const FetchQuery& query);
std::vector<AtomHit> fetch_by_kind(MemoryEngine& engine, std::string_view region, std::string_view kind,
                                   std::optional<JsonValue> payload_filter, uint64_t limit);
// The atom of that kind with the highest id.
std::optional<AtomHit> fetch_last(MemoryEngine& engine, std::string_view region, std::string_view kind);

// For those who charge the output themselves; the second within a frame.
std::vector<AtomHit> fetch_atoms(MemoryEngine& engine, std::string_view region, const FetchQuery& query);
std::vector<AtomHit> query_atoms(const RegionView& view, const FetchQuery& query);

// One entry for each id, in their order. An id that is repeated is `Invalid`; without ids they do not even
// look for the region.
std::vector<std::optional<AtomHit>> fetch_by_ids(MemoryEngine& engine, std::string_view region,
                                                 std::span<const int64_t> ids);
std::vector<std::optional<AtomHit>> fetch_by_ids_without_model(DatabaseCore& database,
                                                               std::string_view region,
                                                               std::span<const int64_t> ids);
std::optional<AtomHit> fetch_one(MemoryEngine& engine, std::string_view region, int64_t atom_id);

}  // namespace vorlane
