#include "sql/executor/scan/parallel_scan.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "base/eager.h"
#include "base/fork_guard.h"
#include "base/worker_pool.h"
#include "sql/eval/shortcuts.h"
#include "sql/executor/scan/passing_rows.h"
#include "sql/value/column_rows.h"
#include "txn/read_txn.h"
#include "txn/tree/leaf_borders.h"

namespace vorlane {
namespace {

constexpr size_t kFewestPages = unless_eager(256, 2);

// Of several ranges that lie further apart, too many pieces would have none.
constexpr size_t kMostRowsPerRange = 4096;

constexpr size_t kPiecesAheadPerWorker = 3;
constexpr size_t kMostPiecesAhead = 32;

// Bytes. A single leaf can name hundreds of long rows.
constexpr size_t kMostKeptOfLongRows = unless_eager(1 << 20, 1024);

// The fewer, the more columns are made of them: these are still in the cache when they are handed on.
size_t pages_in_piece(const TableRead& read) {
  return unless_eager(128, 8) / std::clamp<size_t>(read.decoded().columns().size(), 2, 8);
}

size_t pieces_ahead() { return std::min(kPiecesAheadPerWorker * worker_count(), kMostPiecesAhead); }

bool has_only_numbers(const Batch& batch) {
  return std::ranges::none_of(batch.columns, [](const Column& column) {
    return column.form == Column::Texts || column.form == Column::Values;
  });
}

// The parts of ascending ranges that lie within another one.
std::vector<KeyRange> cut_ranges(std::span<const KeyRange> ranges, const KeyRange& within) {
  auto range =
      std::ranges::partition_point(ranges, [&](const KeyRange& r) { return !r.reaches(within.begin); });
  std::vector<KeyRange> parts;
  for (; range != ranges.end() && within.reaches(range->begin); ++range) parts.push_back(*range);
  if (parts.empty()) return parts;
  parts.front().begin = std::max(parts.front().begin, within.begin);
  if (!within.end.empty() && parts.back().reaches(within.end)) parts.back().end = within.end;
  return parts;
}

// A range of keys, and what has been read of it.
struct Piece {
  ColumnRows rows;
  std::optional<KeyRange> unread = {};
  std::exception_ptr failure = {};  // behind the rows
  uint64_t visited = 0;
};

// What a thread needs to read pieces.
class PieceReader {
 public:
  PieceReader(Txn& txn, const BatchReader& reader, std::span<const KeyRange> ranges)
      : txn_(txn.reader()), reader_(reader), ranges_(ranges) {
    txn_->limits.visits = {};  // only what is handed on counts
    txn_->limits.turn = nullptr;
  }

  // Replaces the rows of the piece by the next ones: all, unless that would be too much to keep.
  void read(Piece& piece, const CancelFlag& abandoned) noexcept {
    piece.rows.clear();
    piece.visited = 0;
    try {
      const KeyRange range = *std::exchange(piece.unread, std::nullopt);
      PathRows path(*txn_, reader_.read().table(),
                    {.kind = AccessPath::PkRange, .ranges = cut_ranges(ranges_, range)},
                    ScanDirection::Forward);
      if (auto next_key = keep_rows(path, piece.rows, abandoned))
        piece.unread = {*std::move(next_key), range.end};
      piece.visited = path.visited();
    } catch (...) {
      piece.failure = std::current_exception();
    }
  }

 private:
  // Where it has stopped before the end, the key to go on with.
  std::optional<std::string> keep_rows(PathRows& path, ColumnRows& kept, const CancelFlag& abandoned) {
    PassingRows rows(path, reader_, {.abandoned = &abandoned});
    for (uint64_t read = 0, of_long_rows = 0; rows.next_decoded();) {
      kept.append(rows.batch());
      const uint64_t newly_read = rows.bytes_of_long_rows() - std::exchange(read, rows.bytes_of_long_rows());
      if (!has_only_numbers(rows.batch())) of_long_rows += newly_read;
      if (of_long_rows > kMostKeptOfLongRows && !rows.has_failed())
        return std::string(rows.last_key()) + '\0';
    }
    return std::nullopt;
  }

  const std::unique_ptr<ReadTxn> txn_;
  BatchReader reader_;
  const std::span<const KeyRange> ranges_;  // of the whole scan
};

class ParallelScan {
 public:
  // Piece i goes from border i to the next one.
  ParallelScan(Txn& txn, const BatchReader& reader, std::span<const KeyRange> ranges,
               std::vector<std::string> borders)
      : txn_(txn),
        ranges_(ranges),
        borders_(std::move(borders)),
        ahead_(std::min(pieces_ahead(), count())),
        pieces_(ahead_, {ColumnRows(reader.read().table().columns.size())}),
        workers_(count(), ahead_, [this](size_t number) {
          piece_of(number).unread = {borders_[number], borders_[number + 1]};
          read(piece_of(number));
        }) {
    for (size_t i = 0; i < std::min(worker_count(), ahead_); ++i)
      idle_readers_.push_back(std::make_unique<PieceReader>(txn, reader, ranges));
  }
  ~ParallelScan() { abandoned_.trip(); }

  void hand_to(const BatchSink& sink) {
    for (size_t number = 0; number < count(); ++number) {
      txn_.check();
      workers_.wait_for(number);
      if (!hand_on(number, sink)) return;
    }
  }

 private:
  size_t count() const noexcept { return borders_.size() - 1; }
  Piece& piece_of(size_t number) noexcept { return pieces_[number % ahead_]; }

  bool cuts_range(size_t border) const {
    if (border == count()) return false;
    const auto next = std::ranges::lower_bound(ranges_, borders_[border], {}, &KeyRange::begin);
    return next != ranges_.begin() && next[-1].reaches(borders_[border]);
  }

  // False when the sink wants no more.
  bool hand_on(size_t number, const BatchSink& sink) {
    for (Piece& piece = piece_of(number);; read(piece)) {
      // A piece learns of its end from the first entry of the next one.
      const bool has_looked_beyond = !piece.unread && piece.visited > 0 && cuts_range(number + 1);
      txn_.limits.visits.add(piece.visited - has_looked_beyond);
      txn_.limits.add_work(piece.visited);
      if (!piece.rows.hand_to(sink)) return false;
      if (piece.failure) std::rethrow_exception(piece.failure);
      if (!piece.unread) return true;
      txn_.check();
    }
  }

  // On any thread. There is a reader for each that can be here at one time.
  void read(Piece& piece) noexcept {
    std::unique_lock lock(mutex_);
    std::unique_ptr<PieceReader> reader = std::move(idle_readers_.back());
    idle_readers_.pop_back();
    lock.unlock();
    reader->read(piece, abandoned_);
    lock.lock();
    idle_readers_.push_back(std::move(reader));
  }

  Txn& txn_;
  const std::span<const KeyRange> ranges_;
  const std::vector<std::string> borders_;
  const size_t ahead_;
  std::vector<Piece> pieces_;  // those that are `ahead_` apart use the same one in turn
  CancelFlag abandoned_;
  std::mutex mutex_;
  std::vector<std::unique_ptr<PieceReader>> idle_readers_;  // under mutex_
  WorkAhead workers_;  // the last member: it waits for those who use the others
};

// A sink may fork. The child has no workers, and what they were working on is in no state to be destroyed.
struct DeleteUnlessForked {
  void operator()(ParallelScan* scan) const noexcept {
    if (!guard.is_forked()) delete scan;
  }
  ForkGuard guard;
};

bool may_spread(const Txn& txn) {
  // What a budget allows must not depend on how many rows the threads happen to hold at one moment.
  // A single core reads in pieces as well: what EXPLAIN ANALYZE counts is the same on every machine.
  return Shortcuts::threads && !is_inside_parallel_for() && txn.limits.budget == nullptr;
}

}  // namespace

bool try_parallel_scan(Txn& txn, BatchReader& reader, std::span<const KeyRange> ranges,
                       size_t pages_beside_leaf, const BatchSink& sink) {
  if (!may_spread(txn)) return false;
  const TreeInfo tree = txn.open_tree(reader.read().table().name);
  if (ranges.size() > 1 && ranges.size() < std::max(kFewestPages, tree.entries / kMostRowsPerRange))
    return false;
  const LeafBorders leaves(txn, tree.root, ranges.front().begin, ranges.back().end);
  const size_t pages = leaves.count() * (1 + pages_beside_leaf);
  if (leaves.count() == 1 || pages < kFewestPages || reader.has_volatile_condition()) return false;
  const std::unique_ptr<ParallelScan, DeleteUnlessForked> scan(
      new ParallelScan(txn, reader, ranges, leaves.cut(pages / pages_in_piece(reader.read()))));
  scan->hand_to(sink);
  return true;
}

}  // namespace vorlane
