#pragma once

#include <bit>
#include <span>
#include <string_view>
#include <vector>

#include "base/byte_order.h"
#include "sql/value/value.h"

namespace vorlane {

// A VECTOR in keys and rows: the number of elements in 16 bits, then the floats, little-endian.

constexpr size_t vector_byte_size(size_t dimension) noexcept { return 2 + 4 * dimension; }

inline void write_vector_bytes(std::span<const float> elements, char* bytes) noexcept {
  store_le<uint16_t>(bytes, static_cast<uint16_t>(elements.size()));
  for (size_t i = 0; i < elements.size(); ++i)
    store_le<uint32_t>(bytes + 2 + 4 * i, std::bit_cast<uint32_t>(elements[i]));
}

// There are at least as many bytes as the dimension in front asks for.
inline Value vector_from_bytes(std::string_view bytes) {
  std::vector<float> elements(load_le<uint16_t>(bytes.data()));
  for (size_t i = 0; i < elements.size(); ++i)
    elements[i] = std::bit_cast<float>(load_le<uint32_t>(bytes.data() + 2 + 4 * i));
  return Value::vector(elements);
}

}  // namespace vorlane
