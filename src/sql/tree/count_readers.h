#pragma once

#include <string_view>
#include <type_traits>

#include "base/ascii.h"
#include "sql/tree/walk.h"

namespace vorlane {

inline bool names_source(const FromItem& item, std::string_view name) {
  return item.is_named() && equals_ignore_case(item.name, name);
}

// How many sources of the blocks at any depth below the node have this name, whatever it means there.
template <class Node>
size_t count_readers(const Node& node, std::string_view name) {
  size_t count = 0;
  if constexpr (std::is_same_v<Node, SelectStmt>) {
    count += names_source(node.from, name);
    for (const JoinClause& join : node.joins) count += names_source(join.source, name);
  }
  any_child(node, [&](const auto& child) {
    count += count_readers(child, name);
    return false;
  });
  return count;
}

}  // namespace vorlane
