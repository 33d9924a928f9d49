#pragma once

#include <cstdint>
#include <string_view>

#include "page/page.h"

namespace vorlane {

enum class ValueType : uint8_t {
  Inline,
  Overflow,   // the cell holds an OverflowRef
  Tombstone,  // the entry does not exist
};

// Names the chain of pages that holds a value too long for its leaf.
struct OverflowRef {
  static constexpr size_t kSize = 8;
  static constexpr uint32_t kMaxLength = 0x40000000;

  PageId first_page;
  uint32_t length;  // of the whole value

  static OverflowRef decode(std::string_view value);
  std::array<char, kSize> encode() const noexcept;
};

// An entry of a leaf. Read from a page, it lies in that page.
//
// In the page: key length (16 bits), value length (32), key, value type (8), value.
struct LeafCell {
  std::string_view key;
  ValueType type = ValueType::Inline;
  std::string_view value;
};

}  // namespace vorlane
