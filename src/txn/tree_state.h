#pragma once

#include <string_view>

#include "txn/txn.h"

namespace vorlane {

// Where a tree stands now; there need not be one.
inline TreeState tree_state(Txn& txn, std::string_view name) {
  const std::optional<TreeInfo> tree = txn.find_tree(name);
  return tree ? TreeState{tree->root, tree->root_txn} : TreeState();
}

}  // namespace vorlane
