#pragma once

#include "sql/executor/scan/batch_reader.h"
#include "sql/value/batch.h"
#include "txn/txn.h"

namespace vorlane {

// Hands the rows in some ranges of the table's tree to the sink, as a BatchProducer does. The worker pool
// reads, tests and decodes them, a few pieces ahead. False, and nothing is read, where that would not pay or
// where somebody could tell. To each leaf belong about so many other pages, of long rows.
bool try_parallel_scan(Txn& txn, BatchReader& reader, std::span<const KeyRange> ranges,
                       size_t pages_beside_leaf, const BatchSink& sink);

}  // namespace vorlane
