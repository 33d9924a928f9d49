#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "sql/executor/scan/choose_read.h"
#include "sql/executor/scan/passing_rows.h"

namespace vorlane {

// One run of a TableRead: the rows that satisfy its WHERE, in batches or one after the other, but not both.
// The plan and the context outlive it, and the transaction must change no tree meanwhile.
//
//   TableScan(txn, read, context).hand_to(sink);
//   for (TableScan scan(txn, read, context); scan.next();) use(scan.key(), scan.decode());
class TableScan {
 public:
  // `limit` is at least 1. The first so many rows in the plan's order are among those that come: no others
  // where the path has that order, but for rows that are equal to the last of them.
  TableScan(Txn& txn, const TableRead& read, const StatementContext& context, uint64_t limit = UINT64_MAX)
      : TableScan(txn, read, choose_read(txn, read, context, limit), context) {}
  TableScan(Txn& txn, const TableRead& read, ChosenRead chosen, const StatementContext& context);

  // As a BatchProducer does. The batches are as wide as the table. A long read spreads over all cores.
  void hand_to(const BatchSink& sink);
  // The same for who sorts them: equal ones stay in the order in which they come, which is never backward.
  void hand_forward_to(const BatchSink& sink);

  // Lists the keys of the rows, and hands none of them on. Nothing when it has to read more than `most` rows.
  std::optional<RowKeys> list_keys(uint64_t most);

  // Moves to the next row, first of all to the first one.
  bool next() {
    if (next_places_.empty() && !next_batch()) return false;
    place_ = next_places_.front();
    next_places_ = next_places_.subspan(1);
    rows_.take_up_to(place_);
    return true;
  }

  // The row's key in the tree of its table; good until the next move.
  std::string_view key() const noexcept { return rows_.key(place_); }

  // A Row as wide as the table, which may be moved away.
  Row& decode();

 private:
  bool next_batch();
  void read_table(std::vector<KeyRange> ranges, const BatchSink& sink) const;
  // Of long rows, as far as the table was read.
  size_t pages_beside_leaf() noexcept;

  Txn& txn_;
  const ScanDirection direction_;
  const uint64_t limit_;
  PathRows path_;
  BatchReader reader_;
  PassingRows rows_;

  // For those who take one row after the other.
  uint16_t place_ = 0;
  std::span<const uint16_t> next_places_;
  Row row_;
};

}  // namespace vorlane
