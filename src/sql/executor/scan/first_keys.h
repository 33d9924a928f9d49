#pragma once

#include <cstdint>
#include <optional>

#include "sql/planner/table_read.h"
#include "txn/txn.h"

namespace vorlane {

struct FirstRowsLimits {
  uint64_t rows;     // that are wanted; at least 1
  uint64_t entries;  // of the index that may be read for them
};

// The keys of rows that satisfy the WHERE, among which the first ones in the order of `first_by` are; in the
// order in which the path has them. Nothing: that takes more entries.
std::optional<RowKeys> find_first_keys(Txn& txn, const TableRead& read, const OrderedPath& ordered,
                                       FirstRowsLimits limits, const StatementContext& context);

}  // namespace vorlane
