#include "sql/executor/scan/parallel_scan.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "base/fork_guard.h"
#include "base/worker_pool.h"
#include "sql/eval/shortcuts.h"
#include "sql/executor/scan/passing_rows.h"
#include "sql/tree/expr_traits.h"
#include "sql/value/column_rows.h"
#include "txn/read_txn.h"
#include "txn/tree/leaf_borders.h"

namespace vorlane {
namespace {

constexpr size_t kFewestLeaves = 256;

// What is made of a piece is still in the cache when it is handed on.
constexpr size_t kLeavesInPiece = 64;

constexpr size_t kPiecesAheadPerWorker = 3;
constexpr size_t kMostPiecesAhead = 32;

// A leaf can name hundreds of long rows.
constexpr size_t kMostKeptOfLongRows = 1 << 20;

bool may_spread(const ScanWork& work) {
  // What a budget allows must not depend on how many rows the threads happen to hold at one moment.
  if (!Shortcuts::threads || worker_count() == 1 || is_inside_parallel_for() ||
      work.txn.limits.budget != nullptr)
    return false;
  return work.reader.condition() == nullptr || !find_volatile_call(*work.reader.condition());
}

bool has_only_numbers(const Batch& batch) {
  return std::ranges::none_of(batch.columns, [](const Column& column) {
    return column.form == Column::Texts || column.form == Column::Values;
  });
}

// Reads one piece after the other, with the same memory. Any thread reads a piece ahead; then the thread of
// the scan hands it on.
class PieceReader {
 public:
  PieceReader(const ScanWork& work, const CancelFlag& abandoned)
      : work_(work), abandoned_(abandoned), txn_(work.txn.reader()) {
    txn_->limits.visits = {};  // only what is handed on counts
  }

  void read_ahead(const KeyRange& range) noexcept {
    try {
      begin(range);
      keep_rows();
    } catch (...) {
      failure_ = std::current_exception();
    }
  }

  // False when the sink wants no more.
  bool hand_to(const BatchSink& sink) {
    if (!kept_.hand_to(sink)) return false;
    if (failure_) std::rethrow_exception(failure_);
    return rows_->hand_to(sink);
  }

  uint64_t visited() noexcept { return path_ ? path_->visited() : 0; }

 private:
  void begin(const KeyRange& range) {
    kept_.clear();
    if (!rows_) {
      path_.emplace(*txn_, work_.read.table(), AccessPath(), ScanDirection::Forward);
      rows_.emplace(*path_, work_.read, work_.reader, RowLimit{.abandoned = &abandoned_}, work_.context);
    }
    rows_->forget_run();
    path_->read_table({range});
  }

  // What is too much to keep is read when it is handed on.
  void keep_rows() {
    for (size_t of_long_rows = 0; of_long_rows < kMostKeptOfLongRows && rows_->next_decoded();) {
      const Batch& batch = rows_->batch();
      if (kept_.width() == 0) kept_ = ColumnRows(batch.columns.size());
      kept_.append(batch);
      if (!has_only_numbers(batch)) of_long_rows += path_->fetched_bytes();
    }
  }

  const ScanWork& work_;
  const CancelFlag& abandoned_;
  const std::unique_ptr<ReadTxn> txn_;
  std::optional<PathRows> path_;
  std::optional<PassingRows> rows_;
  ColumnRows kept_;
  std::exception_ptr failure_;  // behind the kept rows
};

class ParallelScan {
 public:
  // Piece i goes from border i to the next one.
  ParallelScan(const ScanWork& work, std::vector<std::string> borders)
      : work_(work), borders_(std::move(borders)) {
    const size_t ahead = std::min({kPiecesAheadPerWorker * worker_count(), kMostPiecesAhead, pieces()});
    for (size_t i = 0; i < ahead; ++i) readers_.push_back(std::make_unique<PieceReader>(work, abandoned_));
    workers_.emplace(pieces(), ahead, [this](size_t piece) {
      reader_of(piece).read_ahead({borders_[piece], borders_[piece + 1]});
    });
  }
  ~ParallelScan() { abandoned_.trip(); }

  void hand_to(const BatchSink& sink) {
    bool wants_more = true;
    for (size_t piece = 0; wants_more && piece < pieces(); ++piece) {
      work_.txn.check();
      workers_->wait_for(piece);
      PieceReader& reader = reader_of(piece);
      wants_more = reader.hand_to(sink);
      // A piece learns of its end from the first entry of the next one.
      const uint64_t visited = reader.visited();
      work_.txn.limits.visits.add(visited - (piece + 1 < pieces() && visited > 0));
    }
  }

 private:
  size_t pieces() const noexcept { return borders_.size() - 1; }
  PieceReader& reader_of(size_t piece) noexcept { return *readers_[piece % readers_.size()]; }

  const ScanWork& work_;
  const std::vector<std::string> borders_;
  CancelFlag abandoned_;
  std::vector<std::unique_ptr<PieceReader>> readers_;
  std::optional<WorkAhead> workers_;  // the last member: it waits for those who use the others
};

// A sink may fork. The child has no workers, and what they were working on is in no state to be destroyed.
struct DeleteUnlessForked {
  void operator()(ParallelScan* scan) const noexcept {
    if (!guard.is_forked()) delete scan;
  }
  ForkGuard guard;
};

}  // namespace

bool try_parallel_scan(const ScanWork& work, const KeyRange& range, const BatchSink& sink) {
  if (!may_spread(work)) return false;
  const PageId root = work.txn.open_tree(work.read.table().name).root;
  const LeafBorders leaves(work.txn, root, range.begin, range.end);
  if (leaves.count() < kFewestLeaves) return false;
  const std::unique_ptr<ParallelScan, DeleteUnlessForked> scan(
      new ParallelScan(work, leaves.cut(leaves.count() / kLeavesInPiece)));
  scan->hand_to(sink);
  return true;
}

}  // namespace vorlane
