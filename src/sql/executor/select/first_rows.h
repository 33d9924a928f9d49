#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "sql/executor/query_context.h"
#include "sql/executor/select/open_block.h"
#include "sql/planner/leading_column.h"
#include "sql/planner/wanted_rows.h"

namespace vorlane {

// How a query with LIMIT ends early. A block mostly needs few rows of its source, but nobody knows how many:
// some find no partner in a join, and some do not pass WHERE.
//
//   SELECT o.id, c.name FROM orders o JOIN customer c ON c.id = o.cid
//   WHERE NOT EXISTS (SELECT 1 FROM item WHERE oid = o.id) ORDER BY o.day DESC LIMIT 10
//
// So it runs over the newest 40 orders. If these leave four rows, it runs over the newest 120, and so on.
// What stands between them and the LIMIT only drops rows, or puts some in the place of one. So the first rows
// of the source make the first rows of the result, whichever others there are. They make the first groups,
// too, but for those of which rows may be missing: a `LeadingColumn` tells.

// How a source comes to its first rows, where keys or an index lead to them.
enum class FirstRowsBy : uint8_t {
  ShortWay,  // only if that seems to be less work than to read all
  AnyWay,
};

// Over which rows of its source a block has run.
enum class RanOver : uint8_t { None, FirstRows, AllRows };

struct RowsToTry {
  std::optional<uint64_t> begin = {};  // nothing: a few more than are wanted
  uint64_t most = UINT64_MAX;          // for more of them, the caller has a better way
};

// `run_over` runs the block over so many of the first rows, unless it takes no less work to run over all.
// Then this gives false, and has handed on nothing. `leading` is nothing where the block makes no groups.
bool select_from_first_rows(const OpenBlock& block, const std::optional<LeadingColumn>& leading,
                            const std::function<RanOver(uint64_t count, const BatchSink& sink)>& run_over,
                            const BatchSink& sink, RowsToTry rows = {});

// For who has read the first `count` rows, or all if these are fewer: says which. Where a block makes groups,
// this leaves only the rows that tell something: those of whole groups, or with a value for MIN and MAX. They
// stay in their order.
RanOver keep_telling_rows(ColumnRows& rows, const std::optional<LeadingColumn>& leading, uint64_t count,
                          const CancelFlag* cancel);

// Leaves those of the first `count` rows that are not equal to the last one: of these there may be more.
void leave_out_last(ColumnRows& rows, std::span<const SortBy> sort_by, uint64_t count,
                    const CancelFlag* cancel);

// So many of the first rows of an item of FROM in the wanted order. Rows that are not wanted may be among
// them. A short way leads past few entries.
std::optional<Relation> take_first_rows(const QueryContext& queries, const SelectStmt& block, size_t number,
                                        WantedOutput wanted, uint64_t count,
                                        FirstRowsBy way = FirstRowsBy::ShortWay);

}  // namespace vorlane
