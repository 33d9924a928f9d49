#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "sql/connection/connection.h"

namespace vorlane {

// A row of `memory_similarity_edges`: the policy of one atom has linked it to another with an edge of the
// kind `similar_to`.
struct SimilarityPair {
  int64_t src_id;
  int64_t dst_id;
};

std::vector<SimilarityPair> all_similarity_pairs(Connection& connection);
std::vector<SimilarityPair> similarity_pairs_from(Connection& connection, int64_t src_id);

// Deletes the pairs with their edges.
void delete_similarity_pairs(Connection& connection, std::span<const SimilarityPair> pairs);

// Deletes the policies of these atoms with their pairs and edges.
void delete_similarity_policies(Connection& connection, std::span<const int64_t> src_ids);

}  // namespace vorlane
