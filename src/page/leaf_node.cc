#include "page/leaf_node.h"

#include <cstring>

#include "page/search_key.h"

namespace vorlane {

OverflowRef OverflowRef::decode(std::string_view value) {
  VORLANE_CHECK(value.size() == kSize, "an overflow reference has eight bytes");
  return {load_le<PageId>(value.data()), load_le<uint32_t>(value.data() + 4)};
}

std::array<char, OverflowRef::kSize> OverflowRef::encode() const noexcept {
  std::array<char, kSize> bytes;
  store_le<PageId>(bytes.data(), first_page);
  store_le<uint32_t>(bytes.data() + 4, length);
  return bytes;
}

namespace leaf_node {
namespace {

size_t size_of(const LeafCell& cell) noexcept { return 7 + cell.key.size() + cell.value.size(); }

void write_cell(void* to, const LeafCell& cell) noexcept {
  char* const bytes = static_cast<char*>(to);
  store_le<uint16_t>(bytes, cell.key.size());
  store_le<uint32_t>(bytes + 2, cell.value.size());
  cell.key.copy(bytes + 6, cell.key.size());
  bytes[6 + cell.key.size()] = static_cast<char>(cell.type);
  cell.value.copy(bytes + 7 + cell.key.size(), cell.value.size());
}

}  // namespace

// A leaf is seldom in the processor's cache. So the cells that the next three steps may compare are asked for
// together, and the search waits for memory once in the place of three times.
Place search(const Page& page, std::string_view key) {
  const SearchKey wanted(key);
  size_t low = 0, high = page.num_cells();
  for (size_t step = 0; low < high; ++step) {
    if (step % 3 == 0 && high - low > 2)
      for (size_t eighth = 1; eighth < 8; ++eighth)
        __builtin_prefetch(page.body().data() + page.cell_offset(low + (high - low) * eighth / 8));
    const size_t middle = low + (high - low) / 2;
    const int order = wanted.compare(cell_at(page, middle).key);
    if (order == 0) return {middle, true};
    (order > 0 ? low : high) = order > 0 ? middle + 1 : middle;
  }
  return {low, false};
}

std::string encode_cell(const LeafCell& cell) {
  std::string bytes(size_of(cell), '\0');
  write_cell(bytes.data(), cell);
  return bytes;
}

bool insert_at(Page& page, size_t slot, const LeafCell& cell) {
  uint8_t* const place = page.add_cell(slot, size_of(cell));
  if (place == nullptr) return false;
  write_cell(place, cell);
  return true;
}

bool replace_at(Page& page, size_t slot, const LeafCell& cell) {
  if (overwrite_value_at(page, slot, cell.type, cell.value)) return true;
  page.remove_cell(slot);
  return insert_at(page, slot, cell);
}

bool overwrite_value_at(Page& page, size_t slot, ValueType type, std::string_view value) {
  const LeafCell old = cell_at(page, slot);
  if (old.value.size() != value.size()) return false;
  const size_t type_offset = page.cell_offset(slot) + 6 + old.key.size();
  page.body()[type_offset] = static_cast<uint8_t>(type);
  if (!value.empty()) std::memcpy(page.body().data() + type_offset + 1, value.data(), value.size());
  return true;
}

}  // namespace leaf_node
}  // namespace vorlane
