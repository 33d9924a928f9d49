#pragma once

#include <string>
#include <vector>

#include "txn/txn.h"

namespace vorlane {

// The keys of the rows that have postings for all terms in an inverted index, in order. There must be a term.
std::vector<std::string> find_common_rows(Txn& txn, const TreeInfo& index,
                                          const std::vector<std::string>& terms);

}  // namespace vorlane
