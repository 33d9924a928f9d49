#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/key_registry.h"
#include "mem/tables/atom_delete.h"
#include "sql/connection/connection.h"

namespace vorlane {

// Where the stored vector index of an encrypted region lies. Its chunks are a tree of their own. Its key lies
// in the atom key store under an id that no atom has, and three rows of `memory_meta`, the binding, name that
// key.

std::string segment_tree_name(RegionAtoms atoms);

// The region of a tree that has such a name.
std::optional<int64_t> region_of_segment_tree(std::string_view name);

// Chunk 0 holds the number of those that follow.
inline constexpr uint32_t kMaxSegmentChunks = 65'536;

// That number, or nothing when the tree, or chunk 0, is missing or wrong.
std::optional<uint32_t> count_segment_chunks(Txn& txn, std::string_view tree_name);
bool has_all_segment_chunks(Txn& txn, std::string_view tree_name);  // it does not read them

// Nothing unless all three rows are there; numbers that name no key are `Invalid`.
std::optional<KeyRef> read_segment_binding(Connection& connection, int64_t region_id);

// The regions that have at least one of the rows.
std::vector<int64_t> regions_with_segment_binding(Connection& connection);

// These write within the caller's transaction.
void write_segment_binding(Connection& connection, int64_t region_id, const KeyRef& key);
void clear_segment_binding(Connection& connection, int64_t region_id);

// Removes tree and binding, if there is a binding. Returns the key if it is there: the caller erases it when
// the removal is committed.
std::optional<KeyRef> remove_sealed_segment(Connection& connection, KeyRegistry& keys, RegionAtoms atoms);

}  // namespace vorlane
