#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace vorlane {

// Holds for a point whose code in this attribute column is one of `codes`.
struct FilterTerm {
  uint64_t attribute = 0;
  std::vector<uint32_t> codes;

  bool operator==(const FilterTerm&) const = default;
};

// A point passes when every term holds for it.
struct AttrFilter {
  std::vector<FilterTerm> terms;

  // Leaves one term for each attribute, in their order, with ascending codes. The same points pass.
  void normalize();

  // Fails with `FennoxError` for a term on an attribute that does not exist.
  void check(size_t attribute_count) const;
};

}  // namespace vorlane
