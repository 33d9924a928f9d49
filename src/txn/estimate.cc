#include "txn/estimate.h"

#include <algorithm>
#include <cmath>

#include "txn/tree/find_leaf.h"

namespace vorlane {
namespace {

// Where a key lies in a tree, or would.
struct KeyPlace {
  const Page* leaf = nullptr;
  size_t slot = 0;
  double share_before = 0;  // of all entries
};

KeyPlace find_place(Txn& txn, PageId root, std::string_view key) {
  KeyPlace place;
  double share = 1;  // of the page that has been reached
  const auto step = [&](size_t taken, size_t of) {
    share /= static_cast<double>(std::max<size_t>(of, 1));
    place.share_before += share * static_cast<double>(taken);
  };
  place.leaf = &find_leaf(txn, root, key,
                          [&](const Page& branch, size_t child) { step(child, branch.num_cells() + 1); });
  place.slot = leaf_node::search(*place.leaf, key).slot;
  step(place.slot, place.leaf->num_cells());
  return place;
}

}  // namespace

uint64_t estimate_entries(Txn& txn, const TreeInfo& tree, std::string_view begin, std::string_view end) {
  if (!end.empty() && end <= begin) return 0;
  const KeyPlace first = begin.empty() ? KeyPlace() : find_place(txn, tree.root, begin);
  const KeyPlace last = end.empty() ? KeyPlace{.share_before = 1} : find_place(txn, tree.root, end);
  if (first.leaf != nullptr && first.leaf == last.leaf) return last.slot - first.slot;
  const double share = std::max(last.share_before - first.share_before, 0.0);
  return static_cast<uint64_t>(std::ceil(share * static_cast<double>(tree.entries)));
}

}  // namespace vorlane
