#include "python/binding/floats.h"

#include <bit>
#include <cstring>
#include <string_view>

#include "python/binding/lock.h"
#include "python/binding/to_python.h"

namespace vorlane {
namespace {

using Floats = SecretVector<float>;

PyRef find_numpy() {
  PyRef numpy = adopt(PyImport_GetModule(to_python("numpy").get()));
  if (!numpy && PyErr_Occurred()) throw PythonError();
  return numpy.get() == Py_None ? PyRef() : std::move(numpy);
}

// The elements need not be aligned.
template <class Element, class Number>
void gather(const Py_buffer& view, size_t row, std::span<Number> numbers) noexcept {
  if (numbers.empty()) return;
  const char* const first =
      static_cast<const char*>(view.buf) + static_cast<Py_ssize_t>(row) * view.strides[0];
  const Py_ssize_t stride = view.strides[view.ndim - 1];
  if (std::is_same_v<Element, Number> && stride == sizeof(Number)) {
    std::memcpy(numbers.data(), first, numbers.size_bytes());
    return;
  }
  for (size_t i = 0; i < numbers.size(); ++i) {
    Element element;
    std::memcpy(&element, first + static_cast<Py_ssize_t>(i) * stride, sizeof element);
    numbers[i] = static_cast<Number>(element);
  }
}

// Null, perhaps with a pending exception, unless the object makes an array of floats of itself.
PyRef ask_for_float_array(PyObject* object) {
  PyRef array =
      adopt(take_interpreter_lock([&] { return PyObject_CallMethod(object, "__array__", nullptr); }));
  const PyRef type = adopt(array ? PyObject_GetAttrString(array.get(), "dtype") : nullptr);
  const PyRef kind = adopt(type ? PyObject_GetAttrString(type.get(), "kind") : nullptr);
  return kind && find_utf8(kind.get()) == "f" ? std::move(array) : PyRef();
}

// The object itself, or the array that stands for it: a tensor would make an object of each of its numbers.
PyRef prefer_array(PyObject* object) {
  if (PyList_CheckExact(object) || PyTuple_CheckExact(object) || PyObject_CheckBuffer(object) ||
      !PySequence_Check(object) || !find_numpy())
    return share(object);
  if (PyRef array = ask_for_float_array(object)) return array;
  if (PyErr_Occurred() && !PyErr_ExceptionMatches(PyExc_Exception)) throw PythonError();
  PyErr_Clear();
  return share(object);
}

Floats read_row(const Buffer& buffer, size_t row) {
  Floats floats(buffer.columns());
  buffer.copy_row(row, floats);
  return floats;
}

Floats read_items(const Items& items) {
  Floats floats;
  floats.reserve(static_cast<size_t>(items.size()));
  for (Py_ssize_t i = 0; i < items.size(); ++i) {
    const PyRef item = items[i];
    floats.push_back(PyFloat_CheckExact(item.get()) ? static_cast<float>(PyFloat_AS_DOUBLE(item.get()))
                                                    : from_python<float>(item.get()));
  }
  return floats;
}

}  // namespace

bool is_numpy_array(PyObject* object) {
  if (!PyObject_CheckBuffer(object)) return false;
  const PyRef numpy = find_numpy();
  if (!numpy) return false;
  const PyRef array_class = checked(PyObject_GetAttrString(numpy.get(), "ndarray"));
  const int is_array = PyObject_IsInstance(object, array_class.get());
  check_status(is_array);
  return is_array != 0;
}

Buffer::Buffer(PyObject* object) noexcept
    : lent_(PyObject_CheckBuffer(object) && PyObject_GetBuffer(object, &view_, PyBUF_RECORDS_RO) == 0) {
  if (!lent_) PyErr_Clear();
}

Buffer::~Buffer() {
  if (lent_) PyBuffer_Release(&view_);
}

// Arrays of ctypes give no strides, though they are asked for them.
bool Buffer::holds(char type, int dimensions) const noexcept {
  if (!lent_ || view_.ndim != dimensions || view_.format == nullptr || view_.strides == nullptr) return false;
  constexpr std::string_view kOwnOrder = std::endian::native == std::endian::little ? "@=<" : "@=>";
  std::string_view format = view_.format;
  if (format.find_first_of(kOwnOrder) == 0) format.remove_prefix(1);
  return format == std::string_view(&type, 1);
}

void Buffer::copy_row(size_t row, std::span<float> floats) const noexcept {
  if (view_.itemsize == sizeof(double))
    gather<double>(view_, row, floats);
  else
    gather<float>(view_, row, floats);
}

void Buffer::copy_row(size_t row, std::span<uint32_t> numbers) const noexcept {
  gather<uint32_t>(view_, row, numbers);
}
void Buffer::copy_row(size_t row, std::span<int64_t> numbers) const noexcept {
  gather<int64_t>(view_, row, numbers);
}

Floats FromPython<Floats>::convert(PyObject* object) {
  const PyRef source = prefer_array(object);
  if (const Buffer buffer(source.get()); buffer.holds_floats(1)) return read_row(buffer, 0);
  return read_items(Items(source.get()));
}

std::vector<Floats> FromPython<std::vector<Floats>>::convert(PyObject* object) {
  const PyRef source = prefer_array(object);
  const Buffer buffer(source.get());
  if (!buffer.holds_floats(2)) return Items(source.get()).convert<Floats>();
  std::vector<Floats> vectors;
  vectors.reserve(buffer.rows());
  for (size_t row = 0; row < buffer.rows(); ++row) vectors.push_back(read_row(buffer, row));
  return vectors;
}

}  // namespace vorlane
