#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "sql/value/collation.h"
#include "sql/value/stored_tag.h"
#include "sql/value/value.h"

namespace vorlane {

// Values as bytes that sort like the values: the keys of every tree that SQL writes. Each value is its
// StoredTag and a payload that ends by itself, so a key of several parts is their bytes one after the other.
// The bytes of all kinds stand in docs/file-format.md.

void encode_key_value(const Value& value, std::string& key);
void encode_key_value_collated(const Value& value, Collation collation, std::string& key);
void encode_key_integer(StoredTag tag, int64_t value, std::string& key);
void encode_key_bytes(StoredTag tag, std::string_view bytes, std::string& key);
std::string encode_key_tuple(std::span<const Value> values);

// The readers take what they read from the front of `key`. Bytes that nobody wrote are an `InvalidValue`.
Value decode_key_value(std::string_view& key);
Row decode_key_tuple(std::string_view key, size_t count);
int64_t decode_key_integer(std::string_view& key);    // behind the tag
std::string decode_key_bytes(std::string_view& key);  // behind the tag
void skip_key_value(std::string_view& key);

// The first byte of an integer: this, plus the number of bytes of a positive one, less those of a negative
// one.
inline constexpr int kZeroMarker = 0x80;

// For inner loops: takes an INTEGER from 0 to 2^56 - 1, tag included. False, and nothing is taken, for all
// else.
inline bool try_decode_natural_key(std::string_view& key, int64_t& value) noexcept {
  if (key.size() < 2 || StoredTag(key[0]) != StoredTag::Integer) return false;
  const size_t size = static_cast<uint8_t>(key[1] - kZeroMarker);
  if (size > 7 || key.size() < 2 + size) return false;
  int64_t natural = 0;
  for (size_t i = 0; i < size; ++i) natural = natural << 8 | static_cast<uint8_t>(key[2 + i]);
  value = natural;
  key.remove_prefix(2 + size);
  return true;
}

// Whether the first parts of a key are the values of which `parts` is the encoding. That `key` starts with
// these bytes says less: the encoded 'a' also begins the encoded 'a' NUL 'b'.
inline bool has_key_parts(std::string_view key, std::string_view parts) noexcept {
  return key.starts_with(parts) && (key.size() == parts.size() || key[parts.size()] != '\xFF');
}

}  // namespace vorlane
