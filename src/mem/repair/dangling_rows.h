#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "mem/tables/region_row.h"
#include "mem/tables/similarity_rows.h"

namespace vorlane {

// Rows that hang on an atom which their region does not have.
struct DanglingRows {
  std::vector<int64_t> idempotency_atoms;
  std::vector<int64_t> policy_sources;
  std::vector<SimilarityPair> pairs;            // whose neighbour is gone
  std::vector<int64_t> sources_without_policy;  // their pairs go, their edges stay

  bool empty() const noexcept {
    return idempotency_atoms.empty() && policy_sources.empty() && pairs.empty() &&
           sources_without_policy.empty();
  }
};

DanglingRows find_dangling_rows(Connection& connection, std::span<const RegionRow> regions);

// Within the caller's transaction.
void delete_dangling_rows(Connection& connection, const DanglingRows& rows);

}  // namespace vorlane
