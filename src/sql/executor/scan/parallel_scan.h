#pragma once

#include "sql/planner/table_read.h"
#include "sql/value/batch.h"
#include "txn/txn.h"

namespace vorlane {

// What all pieces of a scan have in common.
struct ScanWork {
  Txn& txn;
  const TableRead& read;
  const RowReader& reader;
  const StatementContext& context;
};

// Hands the rows in a range of the table's tree to the sink, as a BatchProducer does. The worker pool reads,
// tests and decodes them, a few pieces ahead. False, and nothing is read, where that would not pay or where
// somebody could tell.
bool try_parallel_scan(const ScanWork& work, const KeyRange& range, const BatchSink& sink);

}  // namespace vorlane
