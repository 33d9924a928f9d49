#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "txn/txn.h"
#include "vector/reports.h"

namespace vorlane {

class AnnIndex;
class ColumnIndex;
struct IndexedColumn;
struct SegmentHeader;
class VectorSet;

// To read a million vectors takes seconds, and to build their graph minutes. So a table can have one index
// stored, as a `chunked_tree` whose head is a `SegmentHeader`. It is good for one state of the table, and the
// next change of a row drops it.

std::string ann_segment_tree(std::string_view table);

// For whoever changes the rows or the definition of a table. Nothing happens when it has no segment.
void drop_ann_segment(WriteTxn& txn, std::string_view table);

// The header for all vectors of a column in this state. It builds what is missing of their graph.
SegmentHeader describe_ann_segment(const IndexedColumn& column, TreeState state, const VectorSet& vectors,
                                   const CancelFlag* cancel);

// In the place of the table's segment.
void write_ann_segment(WriteTxn& txn, std::string_view table, const SegmentHeader& header,
                       const AnnIndex& index);

struct LoadedSegment {
  std::shared_ptr<const ColumnIndex> index;  // null when there is no segment, or it was refused
  AnnCacheStatus source;                     // without its generation
};

// A segment is refused unless it is whole and describes this column in the state that the transaction sees.
// Damage is also reported on standard error.
LoadedSegment load_ann_segment(Txn& txn, const IndexedColumn& column);

}  // namespace vorlane
