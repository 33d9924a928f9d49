#include "base/utf8.h"

#include <cstring>

namespace vorlane {
namespace {

bool is_continuation(unsigned char byte) { return (byte & 0xC0) == 0x80; }

// The bounds of the second byte exclude overlong forms, surrogates and values past U+10FFFF.
struct Lead {
  uint8_t length;  // 0 when no character begins with this byte
  uint8_t second_low;
  uint8_t second_high;
};

constexpr Lead lead_of(unsigned char byte) {
  if (byte < 0x80) return {1, 0, 0};
  if (byte < 0xC2) return {0, 0, 0};
  if (byte < 0xE0) return {2, 0x80, 0xBF};
  if (byte == 0xE0) return {3, 0xA0, 0xBF};
  if (byte == 0xED) return {3, 0x80, 0x9F};
  if (byte < 0xF0) return {3, 0x80, 0xBF};
  if (byte == 0xF0) return {4, 0x90, 0xBF};
  if (byte < 0xF4) return {4, 0x80, 0xBF};
  if (byte == 0xF4) return {4, 0x80, 0x8F};
  return {0, 0, 0};
}

constexpr Scalar invalid(uint32_t length) { return {kReplacementCharacter, length}; }

}  // namespace

Scalar decode_scalar(std::string_view text) noexcept {
  const auto* bytes = reinterpret_cast<const unsigned char*>(text.data());
  const Lead lead = lead_of(bytes[0]);
  if (lead.length == 1) return {bytes[0], 1};
  if (lead.length == 0) return invalid(1);
  if (text.size() < 2 || bytes[1] < lead.second_low || bytes[1] > lead.second_high) return invalid(1);

  char32_t value = bytes[0] & (0x7F >> lead.length);
  for (uint32_t i = 1; i < lead.length; ++i) {
    if (i >= text.size() || !is_continuation(bytes[i])) return invalid(i);
    value = value << 6 | (bytes[i] & 0x3F);
  }
  return {value, lead.length};
}

bool is_utf8(std::string_view bytes) noexcept {
  while (!bytes.empty()) {
    uint64_t word;
    if (bytes.size() >= sizeof word) {
      std::memcpy(&word, bytes.data(), sizeof word);
      if ((word & 0x8080808080808080) == 0) {
        bytes.remove_prefix(sizeof word);
        continue;
      }
    }
    const Scalar next = decode_scalar(bytes);
    if (next.value == kReplacementCharacter && bytes.substr(0, next.length) != "\xEF\xBF\xBD") return false;
    bytes.remove_prefix(next.length);
  }
  return true;
}

void append_scalar(std::string& text, char32_t scalar) {
  if (scalar < 0x80) {
    text += static_cast<char>(scalar);
  } else if (scalar < 0x800) {
    text += static_cast<char>(0xC0 | scalar >> 6);
    text += static_cast<char>(0x80 | (scalar & 0x3F));
  } else if (scalar < 0x10000) {
    text += static_cast<char>(0xE0 | scalar >> 12);
    text += static_cast<char>(0x80 | (scalar >> 6 & 0x3F));
    text += static_cast<char>(0x80 | (scalar & 0x3F));
  } else {
    text += static_cast<char>(0xF0 | scalar >> 18);
    text += static_cast<char>(0x80 | (scalar >> 12 & 0x3F));
    text += static_cast<char>(0x80 | (scalar >> 6 & 0x3F));
    text += static_cast<char>(0x80 | (scalar & 0x3F));
  }
}

std::string to_utf8_lossy(std::string_view bytes) {
  std::string text;
  text.reserve(bytes.size());
  while (!bytes.empty()) {
    const Scalar next = decode_scalar(bytes);
    append_scalar(text, next.value);
    bytes.remove_prefix(next.length);
  }
  return text;
}

size_t count_scalars(std::string_view text) noexcept {
  constexpr size_t kStretch = 128;  // its count fits into a byte, so the processor takes many at a time
  size_t count = 0;
  for (; text.size() >= kStretch; text.remove_prefix(kStretch)) {
    uint8_t in_stretch = 0;
    for (size_t i = 0; i < kStretch; ++i) in_stretch += !is_continuation(static_cast<unsigned char>(text[i]));
    count += in_stretch;
  }
  for (const char byte : text) count += !is_continuation(static_cast<unsigned char>(byte));
  return count;
}

bool is_white_space(char32_t scalar) noexcept {
  if (scalar <= ' ') return scalar == ' ' || (scalar >= 0x09 && scalar <= 0x0D);
  if (scalar < 0x1680) return scalar == 0x85 || scalar == 0xA0;
  return scalar == 0x1680 || (scalar >= 0x2000 && scalar <= 0x200A) || scalar == 0x2028 || scalar == 0x2029 ||
         scalar == 0x202F || scalar == 0x205F || scalar == 0x3000;
}

std::string_view trim_white_space(std::string_view text) noexcept {
  while (!text.empty()) {
    const Scalar first = decode_scalar(text);
    if (!is_white_space(first.value)) break;
    text.remove_prefix(first.length);
  }
  while (!text.empty()) {
    size_t begin = text.size() - 1;
    while (begin > 0 && is_continuation(static_cast<unsigned char>(text[begin]))) --begin;
    if (!is_white_space(decode_scalar(text.substr(begin)).value)) break;
    text = text.substr(0, begin);
  }
  return text;
}

}  // namespace vorlane
