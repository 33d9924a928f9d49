#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "ann/metric.h"
#include "base/secret.h"
#include "python/binding/floats.h"

namespace vorlane {

// An argument that is an array of NumPy of just this type and number of dimensions: nothing is converted.
template <class Element, int kDimensions>
struct NumpyArray {
  const Buffer* operator->() const noexcept { return buffer.get(); }
  const Buffer& operator*() const noexcept { return *buffer; }

  std::unique_ptr<const Buffer> buffer;
};

template <class Element, int kDimensions>
struct FromPython<NumpyArray<Element, kDimensions>> {
  static NumpyArray<Element, kDimensions> convert(PyObject* object);
};

using VectorArray = NumpyArray<float, 1>;

// By any of the words for it, in lower case.
std::optional<Metric> find_metric(std::string_view name) noexcept;

// These raise ValueError, with the name of the argument where they have one.
SecretVector<float> read_vector(const Buffer& array, std::string_view name);  // of one dimension
void check_finite(std::span<const float> values, std::string_view name);
Metric parse_metric(std::string_view text);

// A new array of NumPy.
PyRef make_array(std::span<const float> values);
PyRef make_array(std::span<const uint64_t> values);

}  // namespace vorlane
