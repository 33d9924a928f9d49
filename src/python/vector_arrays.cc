#include "python/vector_arrays.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/ascii.h"

namespace vorlane {
namespace {

struct ElementType {
  const char* name;
  bool (Buffer::*is_held)(int dimensions) const noexcept;
};

constexpr ElementType type_of(float) { return {"float32", &Buffer::holds_float32}; }
constexpr ElementType type_of(int64_t) { return {"int64", &Buffer::holds_int64}; }
constexpr ElementType type_of(uint32_t) { return {"uint32", &Buffer::holds_uint32}; }

template <class T>
PyRef copy_to_array(std::span<const T> values, const char* type) {
  const PyRef numpy = checked(PyImport_ImportModule("numpy"));
  PyRef array = checked(PyObject_CallMethod(numpy.get(), "empty", "ns", std::ssize(values), type));
  Py_buffer view;
  check_status(PyObject_GetBuffer(array.get(), &view, PyBUF_CONTIG));
  if (!values.empty()) std::memcpy(view.buf, values.data(), values.size_bytes());
  PyBuffer_Release(&view);
  return array;
}

}  // namespace

template <class Element, int kDimensions>
NumpyArray<Element, kDimensions> FromPython<NumpyArray<Element, kDimensions>>::convert(PyObject* object) {
  const ElementType type = type_of(Element());
  auto buffer = std::make_unique<const Buffer>(object);
  if (!is_numpy_array(object) || !(*buffer.*type.is_held)(kDimensions))
    raise(PyExc_TypeError, fmt::format("expected a {}-D NumPy array of {}", kDimensions, type.name));
  return {std::move(buffer)};
}

template struct FromPython<NumpyArray<float, 1>>;
template struct FromPython<NumpyArray<float, 2>>;
template struct FromPython<NumpyArray<int64_t, 1>>;
template struct FromPython<NumpyArray<uint32_t, 2>>;

SecretVector<float> read_vector(const Buffer& array, std::string_view name) {
  if (!array.is_contiguous()) raise(PyExc_ValueError, fmt::format("{} must be C-contiguous", name));
  SecretVector<float> vector(array.columns());
  array.copy_row(0, vector);
  check_finite(vector, name);
  return vector;
}

void check_finite(std::span<const float> values, std::string_view name) {
  if (!std::ranges::all_of(values, [](float value) { return std::isfinite(value); }))
    raise(PyExc_ValueError, fmt::format("{} contains non-finite values (NaN or inf)", name));
}

std::optional<Metric> find_metric(std::string_view name) noexcept {
  if (name == "l2" || name == "euclidean") return Metric::L2;
  if (name == "ip" || name == "dot" || name == "inner" || name == "inner_product") return Metric::Inner;
  if (name == "cos" || name == "cosine") return Metric::Cosine;
  return std::nullopt;
}

Metric parse_metric(std::string_view text) {
  const std::string name = ascii_lower(text);
  if (const auto metric = find_metric(name)) return *metric;
  raise(PyExc_ValueError, fmt::format("unknown metric '{}' (l2|inner|cosine)", name));
}

PyRef make_array(std::span<const float> values) { return copy_to_array(values, "float32"); }
PyRef make_array(std::span<const uint64_t> values) { return copy_to_array(values, "uint64"); }

}  // namespace vorlane
