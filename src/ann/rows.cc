#include "ann/rows.h"

#include "ann/error.h"
#include "base/huge_pages.h"

namespace vorlane {

void AnnRows::reserve(size_t count) {
  ids.reserve(count);
  reserve_huge_pages(vectors, count * dim);
  for (auto& column : attributes) column.reserve(count);
}

void AnnRows::add(int64_t id, std::span<const float> vector, std::span<const uint32_t> codes) {
  const auto mismatch = [&](const char* what, size_t expected, size_t got) {
    return AnnBuildError(fmt::format("ANN build {} mismatch: expected {}, got {} for row_id {}", what,
                                     expected, got, static_cast<uint64_t>(id)));
  };
  if (vector.size() != dim) throw mismatch("vector dim", dim, vector.size());
  if (codes.size() != attributes.size()) throw mismatch("attribute arity", attributes.size(), codes.size());
  ids.push_back(id);
  vectors.insert(vectors.end(), vector.begin(), vector.end());
  for (size_t i = 0; i < codes.size(); ++i) attributes[i].push_back(codes[i]);
}

}  // namespace vorlane
