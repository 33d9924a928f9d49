#pragma once

#include <cstddef>
#include <optional>
#include <string_view>

#include "base/ids.h"
#include "base/storage_error.h"
#include "page/branch_node.h"
#include "page/leaf_node.h"
#include "page/page.h"

namespace vorlane {

// No tree is as deep: a branch has two children or more, and there are 2^32 pages. A longer way down is a
// circle.
inline constexpr size_t kMaxTreeDepth = 64;

// Goes down from the root to the leaf where `key` is or would be. `pages.page(id)` gives a page;
// `step(branch, child)` hears of each branch and of the child that is taken.
template <class Pages, class Step>
const Page& find_leaf(Pages& pages, PageId root, std::string_view key, Step step) {
  const Page* page = &pages.page(root);
  for (size_t depth = 1; page->page_type() == PageType::Branch; ++depth) {
    if (depth == kMaxTreeDepth) throw StorageError(StorageError::DatabaseCorrupted);
    const size_t child = branch_node::search(*page, key);
    step(*page, child);
    page = &pages.page(branch_node::child_at(*page, child));
    // The first slots come from memory together with the header, not after it.
    for (size_t line = 1; line <= 4; ++line) __builtin_prefetch(page->body().data() + 64 * line);
  }
  if (page->page_type() != PageType::Leaf) throw_invalid_page_type(*page);
  return *page;
}

// The cell with this key, unless there is none or a tombstone. It is good as long as its page is.
template <class Pages>
std::optional<LeafCell> find_cell(Pages& pages, PageId root, std::string_view key) {
  const Page& leaf = find_leaf(pages, root, key, [](const Page&, size_t) {});
  const leaf_node::Place place = leaf_node::search(leaf, key);
  if (!place.found) return std::nullopt;
  const LeafCell cell = leaf_node::cell_at(leaf, place.slot);
  if (cell.type == ValueType::Tombstone) return std::nullopt;
  return cell;
}

}  // namespace vorlane
