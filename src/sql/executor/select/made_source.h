#pragma once

#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"
#include "sql/executor/select/source_name.h"
#include "sql/planner/wanted_rows.h"
#include "sql/tree/query.h"

namespace vorlane {

// An item of a join that is no table. Its rows are made before the join begins, unless they turn out to be
// more than any table of the join has and can be made again as they are read.
struct MadeSource {
  RelationPtr relation;  // without rows where these stream
  BatchProducer stream = nullptr;
  uint64_t least_streamed = 0;

  uint64_t least_rows() const noexcept { return stream ? least_streamed : relation->rows.size(); }
  void hand_to(const BatchSink& sink) const { stream ? stream(sink) : void(relation->rows.hand_to(sink)); }
};

// Of the item of FROM with this number, which is open, and has not run. The context and the block outlive it.
MadeSource make_source(const QueryContext& queries, const SelectStmt& select, size_t number, StreamPtr open,
                       WantedOutput wanted);

}  // namespace vorlane
