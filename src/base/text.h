#pragma once

#include <compare>
#include <concepts>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>

#include "base/block.h"

namespace vorlane {

// Immutable UTF-8 in 24 bytes. Up to 24 bytes of text lie inside; a longer one is a block that copies share.
// The bytes must be valid UTF-8: the last byte of a text is then below 0xC0, so larger values there can tell
// the length of a shorter text, or that the text lies outside.
class Text {
 public:
  static constexpr size_t kInside = 24;

  Text() noexcept { set_length(0); }
  Text(std::string_view text) {  // NOLINT: a text is what its bytes are
    if (text.size() > kInside) {
      set_block(Block::make(text));
      return;
    }
    set_length(text.size());
    copy_inside(text.data(), text.size());
  }
  Text(const std::string& text) : Text(std::string_view(text)) {}
  Text(const char* text) : Text(std::string_view(text)) {}

  // Lies outside at any length, and is overwritten when its last holder lets go.
  static Text secret(std::string_view text) { return Text(Block::make_secret(text)); }

  Text(const Text& other) noexcept {
    std::memcpy(bytes_, other.bytes_, kInside);
    if (outside()) block()->hold();
  }
  Text(Text&& other) noexcept {
    std::memcpy(bytes_, other.bytes_, kInside);
    other.set_length(0);
  }
  Text& operator=(Text other) noexcept {
    std::swap(bytes_, other.bytes_);
    return *this;
  }
  ~Text() {
    if (outside()) block()->let_go();
  }

  std::string_view view() const noexcept {
    const auto mark = static_cast<unsigned char>(bytes_[kInside - 1]);
    if (mark < kShorter) return {bytes_, kInside};
    if (mark != kOutside) return {bytes_, static_cast<size_t>(mark - kShorter)};
    return block()->view();
  }
  operator std::string_view() const noexcept { return view(); }

  std::string str() const { return std::string(view()); }
  size_t size() const noexcept { return view().size(); }
  bool empty() const noexcept { return view().empty(); }

  // Whether the text is a block that copies share.
  bool outside() const noexcept { return static_cast<unsigned char>(bytes_[kInside - 1]) == kOutside; }

  friend bool operator==(const Text& a, const Text& b) noexcept { return a.view() == b.view(); }
  friend bool operator==(const Text& a, const std::convertible_to<std::string_view> auto& b) noexcept {
    return a.view() == std::string_view(b);
  }
  friend std::strong_ordering operator<=>(const Text& a, const Text& b) noexcept {
    return a.view() <=> b.view();
  }

 private:
  static constexpr unsigned char kShorter = 0xC0;  // plus the length, 0 to 23
  static constexpr unsigned char kOutside = 0xFF;

  explicit Text(Block* block) noexcept { set_block(block); }

  // With steps of fixed sizes, which may overlap: much faster than a copy of any length.
  void copy_inside(const char* from, size_t length) noexcept {
    if (length >= 8) {
      std::memcpy(bytes_, from, 8);
      if (length > 16) std::memcpy(bytes_ + 8, from + 8, 8);
      std::memcpy(bytes_ + length - 8, from + length - 8, 8);
    } else if (length >= 4) {
      std::memcpy(bytes_, from, 4);
      std::memcpy(bytes_ + length - 4, from + length - 4, 4);
    } else {
      for (size_t i = 0; i < length; ++i) bytes_[i] = from[i];
    }
  }

  void set_length(size_t length) noexcept {
    if (length < kInside) bytes_[kInside - 1] = static_cast<char>(kShorter + length);
  }
  void set_block(Block* block) noexcept {
    std::memcpy(bytes_, &block, sizeof block);
    bytes_[kInside - 1] = static_cast<char>(kOutside);
  }
  Block* block() const noexcept {
    Block* block;
    std::memcpy(&block, bytes_, sizeof block);
    return block;
  }

  alignas(8) char bytes_[kInside];
};

static_assert(sizeof(Text) == 24);

}  // namespace vorlane
