#pragma once

#include <string>
#include <string_view>

#include "page/page.h"

namespace vorlane {

// A child of a branch and the key that ends it: the child holds smaller keys only. What is not smaller than
// the last separator lies below the page's right child.
//
// In the page: child (32 bits), key length (16), key.
struct BranchCell {
  PageId child;
  std::string_view key;
};

// Reads and edits of one branch page. The children are numbered from 0 to num_cells, the last being the right
// child.
namespace branch_node {

inline BranchCell cell_at(const Page& page, size_t slot) {
  const size_t offset = page.cell_offset(slot);
  const char* const cell = reinterpret_cast<const char*>(page.body().data()) + offset;
  const size_t key_size = load_le<uint16_t>(cell + 4);
  VORLANE_CHECK(6 + key_size <= kPageSize - offset, "branch cell out of bounds");
  return {load_le<PageId>(cell), {cell + 6, key_size}};
}

inline PageId child_at(const Page& page, size_t child) {
  return child < page.num_cells() ? cell_at(page, child).child : page.right_child();
}

// The number of the child below which a key lies.
size_t search(const Page& page, std::string_view key);

void set_child(Page& page, size_t child, PageId id);

std::string encode_cell(const BranchCell& cell);
// From the bytes of a whole cell.
BranchCell decode_cell(std::string_view cell);

// Puts two children in the place of one that was split at `key`. False, and nothing changes, when the page is
// full.
bool insert_separator(Page& page, size_t child, PageId left, std::string_view key, PageId right);

}  // namespace branch_node
}  // namespace vorlane
