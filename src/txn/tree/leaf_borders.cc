#include "txn/tree/leaf_borders.h"

#include <algorithm>

#include "txn/tree/find_leaf.h"

namespace vorlane {

LeafBorders::LeafBorders(Txn& txn, PageId root, std::string_view begin, std::string_view end)
    : begin_(begin), end_(end) {
  size_t levels = 0;
  find_leaf(txn, root, begin, [&](const Page&, size_t) { ++levels; });
  add_below(txn, root, levels);
}

// With so many levels of branches, its own included.
void LeafBorders::add_below(Txn& txn, PageId branch, size_t levels) {
  if (levels == 0) return;
  txn.check();
  const Page& page = txn.page(branch);
  if (page.page_type() != PageType::Branch) return;
  for (size_t child = branch_node::search(page, begin_);; ++child) {
    if (levels > 1) add_below(txn, branch_node::child_at(page, child), levels - 1);
    if (child == page.num_cells()) return;
    const std::string_view border = branch_node::cell_at(page, child).key;
    if (!end_.empty() && border >= end_) return;
    between_.push_back(border);
  }
}

std::vector<std::string> LeafBorders::cut(size_t pieces) const {
  pieces = std::min(pieces, count());
  std::vector<std::string> borders{std::string(begin_)};
  for (size_t piece = 1; piece < pieces; ++piece)
    borders.emplace_back(between_[piece * count() / pieces - 1]);
  borders.emplace_back(end_);
  return borders;
}

}  // namespace vorlane
