#pragma once

#include <cstddef>
#include <memory>

#include "ann/filter.h"
#include "python/binding/definition.h"

namespace vorlane {

class AnnIndex;

// An index for vectors without a database, with its graph. Any thread may search it.
struct VectorIndex {
  std::shared_ptr<const AnnIndex> index;
  size_t attribute_count;  // that the caller gave: the index has one at least
};

template <>
inline constexpr bool kIsPythonClass<VectorIndex> = true;
ClassDefinition describe_vector_index();

template <>
inline constexpr bool kIsPythonClass<AttrFilter> = true;
ClassDefinition describe_filter();

}  // namespace vorlane
