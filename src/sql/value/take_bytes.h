#pragma once

#include <concepts>
#include <cstddef>
#include <string_view>

#include "base/byte_order.h"

namespace vorlane {

// Stored bytes may end anywhere: in a damaged file, or because a peer or a caller has made them up. Whoever
// reads the form of a row, a key, a document or a record takes it apart with these, and says in `otherwise`
// what the `InvalidValue` tells where something is missing.

[[noreturn]] void refuse_bytes(const char* why);

// The first `count` bytes, which leave `rest`.
inline std::string_view take_bytes(std::string_view& rest, size_t count, const char* otherwise) {
  if (count > rest.size()) [[unlikely]]
    refuse_bytes(otherwise);
  const std::string_view taken = rest.substr(0, count);
  rest.remove_prefix(count);
  return taken;
}

// A little-endian number.
template <std::integral T>
T take_number(std::string_view& rest, const char* otherwise) {
  return load_le<T>(take_bytes(rest, sizeof(T), otherwise).data());
}

}  // namespace vorlane
