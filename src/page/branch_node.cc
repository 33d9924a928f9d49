#include "page/branch_node.h"

#include "page/search_key.h"

namespace vorlane::branch_node {
namespace {

void write_cell(void* to, const BranchCell& cell) noexcept {
  char* const bytes = static_cast<char*>(to);
  store_le<PageId>(bytes, cell.child);
  store_le<uint16_t>(bytes + 4, cell.key.size());
  cell.key.copy(bytes + 6, cell.key.size());
}

}  // namespace

// No step jumps by what it finds: the processor would guess wrong every other time.
size_t search(const Page& page, std::string_view key) {
  const SearchKey wanted(key);
  size_t low = 0;
  for (size_t count = page.num_cells(); count > 0; count /= 2) {
    const bool is_behind = wanted.compare(cell_at(page, low + count / 2).key) >= 0;
    low += (count - count / 2) & -size_t{is_behind};
  }
  return low;
}

void set_child(Page& page, size_t child, PageId id) {
  if (child < page.num_cells())
    store_le<PageId>(page.body().data() + page.cell_offset(child), id);
  else
    page.set_right_child(id);
}

std::string encode_cell(const BranchCell& cell) {
  std::string bytes(6 + cell.key.size(), '\0');
  write_cell(bytes.data(), cell);
  return bytes;
}

BranchCell decode_cell(std::string_view cell) { return {load_le<PageId>(cell.data()), cell.substr(6)}; }

bool insert_separator(Page& page, size_t child, PageId left, std::string_view key, PageId right) {
  uint8_t* const place = page.add_cell(child, 6 + key.size());
  if (place == nullptr) return false;
  write_cell(place, {left, key});
  set_child(page, child + 1, right);
  return true;
}

}  // namespace vorlane::branch_node
