#pragma once

#include <cstdint>
#include <string_view>

#include "txn/txn.h"

namespace vorlane {

// About how many entries of a tree have keys from `begin` on and before `end`; an empty `end` is none. It
// goes down the tree twice and takes all children of a page to be equally large: there is nothing to keep up
// to date.
uint64_t estimate_entries(Txn& txn, const TreeInfo& tree, std::string_view begin, std::string_view end);

}  // namespace vorlane
