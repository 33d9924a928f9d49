#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <string>

namespace vorlane {

// The only road between integers and bytes. Files are little-endian; keys, which must sort bytewise,
// big-endian.

template <std::integral T>
constexpr T swap_bytes(T value) noexcept {
  if constexpr (sizeof(T) == 1) return value;
  if constexpr (sizeof(T) == 2) return static_cast<T>(__builtin_bswap16(static_cast<uint16_t>(value)));
  if constexpr (sizeof(T) == 4) return static_cast<T>(__builtin_bswap32(static_cast<uint32_t>(value)));
  if constexpr (sizeof(T) == 8) return static_cast<T>(__builtin_bswap64(static_cast<uint64_t>(value)));
}

template <std::integral T>
constexpr T to_little(T value) noexcept {
  return std::endian::native == std::endian::little ? value : swap_bytes(value);
}

template <std::integral T>
constexpr T to_big(T value) noexcept {
  return std::endian::native == std::endian::big ? value : swap_bytes(value);
}

template <std::integral T>
T load_le(const void* bytes) noexcept {
  T value;
  std::memcpy(&value, bytes, sizeof value);
  return to_little(value);
}

template <std::integral T>
T load_be(const void* bytes) noexcept {
  T value;
  std::memcpy(&value, bytes, sizeof value);
  return to_big(value);
}

template <std::integral T>
void store_le(void* bytes, std::type_identity_t<T> value) noexcept {
  value = to_little(value);
  std::memcpy(bytes, &value, sizeof value);
}

template <std::integral T>
void store_be(void* bytes, std::type_identity_t<T> value) noexcept {
  value = to_big(value);
  std::memcpy(bytes, &value, sizeof value);
}

template <std::integral T>
void append_le(std::string& bytes, std::type_identity_t<T> value) {
  value = to_little(value);
  bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

template <std::integral T>
void append_be(std::string& bytes, std::type_identity_t<T> value) {
  value = to_big(value);
  bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

}  // namespace vorlane
