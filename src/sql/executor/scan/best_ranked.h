#pragma once

#include <cstdint>
#include <optional>

#include "sql/fts/tsquery.h"
#include "sql/planner/table_select.h"
#include "txn/txn.h"

namespace vorlane {

// `ORDER BY ts_rank(document, query) ... LIMIT`, where the postings on a path have the scores of its rows.
struct RankOrder {
  TsQuery query;
  bool descending;
  // Of two rows with equal scores, the one first met in this direction is wanted. Nothing: other values
  // decide.
  std::optional<ScanDirection> ties;
};

std::optional<RankOrder> find_rank_order(const TableSelect& plan, const AccessPath& path,
                                         const StatementContext& context);

// A path to some rows of this one that satisfy the WHERE, in the order of their keys: the first `count` by
// rank, which is at least 1, and perhaps those that come next.
AccessPath list_best_ranked(Txn& txn, const TableRead& read, const AccessPath& path, const RankOrder& order,
                            uint64_t count, const StatementContext& context);

}  // namespace vorlane
