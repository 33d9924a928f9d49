#include "sql/executor/scan/scan_table.h"

#include <algorithm>
#include <numeric>

#include "base/eager.h"
#include "sql/executor/scan/parallel_scan.h"
#include "sql/value/column_rows.h"

namespace vorlane {
namespace {

// Before so many rows have been read, it is not worth asking how many are left.
constexpr uint64_t kRowsReadAlone = unless_eager(1024, 2);

// Of rows that are equal in the order, those with the smallest keys are the first, and going backward they
// come last.
RowLimit limit_of(const ChosenRead& chosen) {
  if (chosen.direction == ScanDirection::Forward) return {.rows = chosen.limit};
  return {.rows = chosen.limit, .equal_key_columns = chosen.ordering_key_columns};
}

}  // namespace

TableScan::TableScan(Txn& txn, const TableRead& read, ChosenRead chosen, const StatementContext& context)
    : txn_(txn),
      direction_(chosen.direction),
      limit_(chosen.limit),
      path_(txn, read.table(), std::move(chosen.path), chosen.direction),
      reader_(read, path_.answered(), context),
      rows_(path_, reader_, limit_of(chosen)) {}

void TableScan::hand_to(const BatchSink& sink) {
  if (limit_ == UINT64_MAX) {
    rows_.pause_after(kRowsReadAlone);
    if (!rows_.hand_to(sink)) return;
    if (std::vector<KeyRange> rest = path_.rest_of_table(); !rest.empty()) {
      if (!path_.reads_table()) return read_table(std::move(rest), sink);
      if (try_parallel_scan(txn_, reader_, rest, pages_beside_leaf(), sink)) return;
    }
    rows_.pause_after(UINT64_MAX);
  }
  rows_.hand_to(sink);
}

// In place of an index, which would have most of its rows looked up.
void TableScan::read_table(std::vector<KeyRange> ranges, const BatchSink& sink) const {
  ChosenRead table{.path = {.kind = AccessPath::PkRange, .ranges = std::move(ranges)}};
  TableScan(txn_, reader_.read(), std::move(table), reader_.context()).hand_to(sink);
}

size_t TableScan::pages_beside_leaf() noexcept {
  return rows_.bytes_of_long_rows() * path_.rows_in_leaf() / path_.rows_read() / kPageSize;
}

void TableScan::hand_forward_to(const BatchSink& sink) {
  if (direction_ == ScanDirection::Forward) return hand_to(sink);
  ColumnRows rows(reader_.read().table().columns.size());
  hand_to(append_to(rows));
  std::vector<uint32_t> turned(rows.size());
  std::iota(turned.rbegin(), turned.rend(), 0U);
  rows.hand_to(sink, turned);
}

std::optional<RowKeys> TableScan::list_keys(uint64_t most) {
  RowKeys keys;
  rows_.pause_after(most);
  while (next_batch())
    for (const uint16_t place : next_places_) keys.emplace_back(rows_.key(place));
  if (!rows_.is_at_limit() && path_.rows_read() >= most) return std::nullopt;
  return keys;
}

bool TableScan::next_batch() {
  if (!rows_.next_tested(limit_ != UINT64_MAX ? kBatchSize : 1)) return false;
  next_places_ = rows_.batch().rows;
  return true;
}

// What the WHERE has seen is not worked out again: a DEFAULT may give another value each time.
Row& TableScan::decode() {
  row_.resize(reader_.read().table().columns.size());
  if (const SplitDecodePlan* split = reader_.split())
    for (const ColumnPosition column : split->tested_and_wanted)
      row_[column] = rows_.batch().columns[column].at(place_);
  const DecodePlan& rest = reader_.rest();
  rest.decode_row(key(), rest.reads_row() ? rows_.row(place_, rest) : "", row_, reader_.context());
  return row_;
}

}  // namespace vorlane
