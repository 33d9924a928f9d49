#pragma once

#include <functional>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"
#include "sql/executor/select/source_name.h"
#include "sql/planner/wanted_rows.h"
#include "sql/tree/query.h"

namespace vorlane {

// An item of a join that is no table. Its rows are made before the join begins, unless they turn out to be
// more than are worth keeping: then they are made again as they are read.
struct MadeSource {
  RelationPtr relation;  // null where its rows stream

  // Opens it for who wants only the rows that meet these conditions as well. Null: the relation has all.
  std::function<StreamPtr(std::vector<Expr> conditions)> open_again = nullptr;
  uint64_t least_streamed = 0;

  bool streams() const noexcept { return open_again != nullptr; }
  uint64_t least_rows() const noexcept { return streams() ? least_streamed : relation->rows.size(); }
};

// Whether an item makes its rows of stored tables alone, by blocks that pass the test.
bool comes_from_tables(const QueryContext& queries, const FromItem& item,
                       bool (*passes)(const SelectStmt& block));

// Of the item of FROM with this number, which is open, and has not run. The context and the block outlive it.
MadeSource make_source(const QueryContext& queries, const SelectStmt& select, size_t number, StreamPtr open,
                       WantedOutput wanted);

}  // namespace vorlane
