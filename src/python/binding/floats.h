#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "base/secret.h"
#include "python/binding/from_python.h"

namespace vorlane {

// Where nobody has imported NumPy, nothing is an array of it.
bool is_numpy_array(PyObject* object);

// The memory of an object that lends it, as long as this lives. Numbers may lie there with any stride.
class Buffer {
 public:
  explicit Buffer(PyObject* object) noexcept;
  ~Buffer();
  Buffer(const Buffer&) = delete;
  Buffer& operator=(const Buffer&) = delete;

  // Whether the object has lent such numbers of the machine's byte order in that many dimensions. The rest
  // may only be asked where it has, in one dimension, which is one row, or in two.
  bool holds_float32(int dimensions) const noexcept { return holds('f', dimensions); }
  bool holds_floats(int dimensions) const noexcept {
    return holds('f', dimensions) || holds('d', dimensions);
  }
  bool holds_uint32(int dimensions) const noexcept { return holds('I', dimensions); }
  bool holds_int64(int dimensions) const noexcept {
    return (holds('l', dimensions) || holds('q', dimensions)) && view_.itemsize == sizeof(int64_t);
  }

  size_t rows() const noexcept { return view_.ndim == 1 ? 1 : static_cast<size_t>(view_.shape[0]); }
  size_t columns() const noexcept { return static_cast<size_t>(view_.shape[view_.ndim - 1]); }
  bool is_contiguous() const noexcept { return PyBuffer_IsContiguous(&view_, 'C') != 0; }

  // The span has room for columns().
  void copy_row(size_t row, std::span<float> floats) const noexcept;
  void copy_row(size_t row, std::span<uint32_t> numbers) const noexcept;
  void copy_row(size_t row, std::span<int64_t> numbers) const noexcept;

 private:
  bool holds(char type, int dimensions) const noexcept;

  Py_buffer view_;
  const bool lent_;
};

// A vector: any sequence of numbers but a str. Arrays of floats, and tensors that can make one, are copied at
// once.
template <>
struct FromPython<SecretVector<float>> {
  static SecretVector<float> convert(PyObject* object);
};

// A sequence of vectors, which need not have one length.
template <>
struct FromPython<std::vector<SecretVector<float>>> {
  static std::vector<SecretVector<float>> convert(PyObject* object);
};

}  // namespace vorlane
