#include "sql/json/gin.h"

#include <array>
#include <bit>
#include <cmath>

#include "base/byte_order.h"
#include "base/parse_float.h"

namespace vorlane {
namespace {

// The first byte of the terms for questions about keys.
enum class TermKind : char { Key = kGinKeyTerm, Member = 2, Element = 3 };

bool is_scalar(const JsonValue& value) { return value.kind() < JsonValue::Array; }

std::string_view scalar_text(const JsonValue& value) {
  switch (value.kind()) {
    case JsonValue::Bool:
      return value.boolean() ? "true" : "false";
    case JsonValue::Number:
      return value.number();
    case JsonValue::String:
      return value.string();
    default:
      return "null";
  }
}

class KeyTerms {
 public:
  KeyTerms(std::vector<std::string>& terms, const CancelFlag* cancel) : terms_(terms), ticker_(cancel) {}

  void add(const JsonValue& value) {
    if (value.kind() == JsonValue::Array) {
      for (const JsonValue& element : value.array()) {
        ticker_.tick();
        if (is_scalar(element)) begin(TermKind::Element).append(scalar_text(element));
        add(element);
      }
    } else if (value.kind() == JsonValue::Object) {
      for (const auto& [key, member] : value.object()) {
        ticker_.tick();
        begin(TermKind::Key).append(key);
        if (is_scalar(member))
          begin(TermKind::Member).append(key).append(1, '\0').append(scalar_text(member));
        add(member);
      }
    }
  }

 private:
  std::string& begin(TermKind kind) { return terms_.emplace_back(1, static_cast<char>(kind)); }

  std::vector<std::string>& terms_;
  CancelTicker ticker_;
};

uint32_t hash_code(std::string_view bytes) { return static_cast<uint32_t>(gin_hash_bytes(bytes)); }

// Numbers with the same whole value are the same, however they are written.
uint64_t number_bits(const JsonValue& number) {
  if (const auto integer = number.integer<int64_t>()) return static_cast<uint64_t>(*integer);
  if (const auto integer = number.integer<uint64_t>()) return *integer;
  const double real = parse_decimal_float(number.number()).value_or(0);
  if (std::trunc(real) == real && std::abs(real) < 0x1p63)
    return static_cast<uint64_t>(static_cast<int64_t>(real));
  return std::bit_cast<uint64_t>(real);
}

uint32_t leaf_code(const JsonValue& value) {
  switch (value.kind()) {
    case JsonValue::Bool:
      return value.boolean() ? 2 : 4;
    case JsonValue::Number: {
      std::array<char, 8> bytes;
      store_le<uint64_t>(bytes.data(), number_bits(value));
      return hash_code({bytes.data(), bytes.size()});
    }
    case JsonValue::String:
      return hash_code(value.string());
    default:
      return 1;
  }
}

class PathTerms {
 public:
  PathTerms(std::vector<std::string>& terms, const CancelFlag* cancel) : terms_(terms), ticker_(cancel) {}

  // `path` tells the keys that lead here; positions in arrays do not count.
  void add(const JsonValue& value, uint32_t path) {
    ticker_.tick();
    switch (value.kind()) {
      case JsonValue::Array:
        for (const JsonValue& element : value.array()) add(element, path);
        break;
      case JsonValue::Object:
        for (const auto& [key, member] : value.object()) add(member, std::rotl(path, 1) ^ hash_code(key));
        break;
      default:
        append_le<uint32_t>(terms_.emplace_back(), std::rotl(path, 1) ^ leaf_code(value));
    }
  }

 private:
  std::vector<std::string>& terms_;
  CancelTicker ticker_;
};

constexpr uint64_t kMultiplier = 0xF1357AEA2E62A9C5;
constexpr uint64_t kSeeds[] = {0x243F6A8885A308D3, 0x13198A2E03707344, 0xA4093822299F31D0};

uint64_t multiply_fold(uint64_t x, uint64_t y) {
  const auto product = static_cast<unsigned __int128>(x) * y;
  return static_cast<uint64_t>(product) ^ static_cast<uint64_t>(product >> 64);
}

}  // namespace

void gin_terms_ops(const JsonValue& document, std::vector<std::string>& terms, const CancelFlag* cancel) {
  KeyTerms(terms, cancel).add(document);
}

void gin_terms_path_ops(const JsonValue& document, std::vector<std::string>& terms,
                        const CancelFlag* cancel) {
  PathTerms(terms, cancel).add(document, 0);
}

uint64_t gin_hash_bytes(std::string_view bytes) noexcept {
  const char* data = bytes.data();
  const size_t size = bytes.size();
  uint64_t first = kSeeds[0], second = kSeeds[1];
  if (size > 16) {
    for (size_t i = 0; i < size - 16; i += 16) {
      const uint64_t mixed =
          multiply_fold(first ^ load_le<uint64_t>(data + i), kSeeds[2] ^ load_le<uint64_t>(data + i + 8));
      first = second;
      second = mixed;
    }
    first ^= load_le<uint64_t>(data + size - 16);
    second ^= load_le<uint64_t>(data + size - 8);
  } else if (size >= 8) {
    first ^= load_le<uint64_t>(data);
    second ^= load_le<uint64_t>(data + size - 8);
  } else if (size >= 4) {
    first ^= load_le<uint32_t>(data);
    second ^= load_le<uint32_t>(data + size - 4);
  } else if (size > 0) {
    first ^= load_le<uint8_t>(data);
    second ^= load_le<uint8_t>(data + size - 1) << 8 | load_le<uint8_t>(data + size / 2);
  }
  const uint64_t mixed = multiply_fold(first, second) ^ size;
  return std::rotl((size * kMultiplier + mixed) * kMultiplier, 26);
}

}  // namespace vorlane
