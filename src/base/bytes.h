#pragma once

#include <algorithm>
#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "base/byte_order.h"
#include "base/error.h"

namespace vorlane {

// Fixed sizes are arrays of uint8_t; everything else travels as a view.
template <size_t N>
std::string_view view(const std::array<uint8_t, N>& bytes) noexcept {
  return {reinterpret_cast<const char*>(bytes.data()), N};
}

// Takes a record of little-endian fields apart, from front to back. The caller has made sure that the bytes
// hold what it asks for.
class ByteReader {
 public:
  explicit ByteReader(std::string_view bytes) noexcept : rest_(bytes) {}

  std::string_view take(size_t count) {
    VORLANE_CHECK(count <= rest_.size(), "a record is shorter than its fields");
    const std::string_view taken = rest_.substr(0, count);
    rest_.remove_prefix(count);
    return taken;
  }

  template <std::integral T>
  T take() {
    return load_le<T>(take(sizeof(T)).data());
  }

  template <size_t N>
  void take(std::array<uint8_t, N>& field) {
    const std::string_view taken = take(N);
    std::copy(taken.begin(), taken.end(), field.begin());
  }

  std::string_view rest() const noexcept { return rest_; }

 private:
  std::string_view rest_;
};

}  // namespace vorlane
