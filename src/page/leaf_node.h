#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "page/page.h"

namespace vorlane {

enum class ValueType : uint8_t {
  Inline,
  Overflow,   // the cell holds an OverflowRef
  Tombstone,  // there is no such entry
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

// An entry of a leaf. One that was read lies in its page.
//
// In the page: key length (16 bits), value length (32), key, value type (8), value.
struct LeafCell {
  std::string_view key;
  ValueType type = ValueType::Inline;
  std::string_view value;
};

// Edits of one leaf page. They know nothing of trees; a full page is an answer, not an error. A cell that is
// put in must not lie in the page itself.
namespace leaf_node {

// Where a key is, or would be.
struct Place {
  size_t slot;
  bool found;
};

inline LeafCell cell_at(const Page& page, size_t slot) {
  const size_t offset = page.cell_offset(slot);
  const char* const cell = reinterpret_cast<const char*>(page.body().data()) + offset;
  const size_t key_size = load_le<uint16_t>(cell);
  const size_t value_size = load_le<uint32_t>(cell + 2);
  VORLANE_CHECK(7 + key_size + value_size <= kPageSize - offset, "leaf cell out of bounds");
  return {{cell + 6, key_size}, ValueType(cell[6 + key_size]), {cell + 7 + key_size, value_size}};
}

Place search(const Page& page, std::string_view key);

std::string encode_cell(const LeafCell& cell);

// False when the page is full; it is unchanged then.
bool insert_at(Page& page, size_t slot, const LeafCell& cell);
// False when the page is full; the old cell is gone then.
bool replace_at(Page& page, size_t slot, const LeafCell& cell);
// False, and nothing changes, when the new value has another length.
bool overwrite_value_at(Page& page, size_t slot, ValueType type, std::string_view value);

}  // namespace leaf_node
}  // namespace vorlane
