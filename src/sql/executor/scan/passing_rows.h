#pragma once

#include <cstdint>
#include <exception>
#include <optional>
#include <string>
#include <string_view>

#include "base/scratch.h"
#include "sql/encoding/leaf_columns.h"
#include "sql/executor/scan/batch_reader.h"
#include "sql/executor/scan/long_rows.h"
#include "sql/executor/scan/path_rows.h"

namespace vorlane {

// Where a read ends before its path does.
struct RowLimit {
  uint64_t rows = UINT64_MAX;
  // The rows that agree with the last one in so many leading columns of the key still come.
  std::optional<size_t> equal_key_columns = std::nullopt;
  const CancelFlag* abandoned = nullptr;  // by another thread: nobody wants the rows any more
};

// The rows on a path that satisfy the WHERE, a batch at a time.
//
//   SELECT body FROM notes WHERE 100 / priority > 20
//
// To take one note after the other would be slow, and so would be decoding every body for the few that pass.
// So 256 notes are read, and only their `priority` is decoded and tested. If 30 pass, 30 bodies are decoded.
//
// Nobody can tell that rows were read ahead. When the 200th note has the priority 0, those that pass before
// it are handed on first, and the division fails only if more are wanted: not if LIMIT has ended the query.
// Entries count as visited only up to the last row that was taken.
//
// It serves one thread at a time; all that it is given outlives it.
class PassingRows {
 public:
  PassingRows(PathRows& path, BatchReader& reader, RowLimit limit);
  ~PassingRows();

  // Moves to the next batch, which has rows, and the columns that the test reads. So many rows are going
  // to be `wanted`, as far as the caller knows.
  bool next_tested(size_t wanted);
  // The same with the columns that are wanted.
  bool next_decoded();

  // All batches that are left, decoded. False when the sink wants no more.
  bool hand_to(const BatchSink& sink);

  Batch& batch() noexcept { return memory_->batch; }

  // Of the last row that was looked at, whether it passed or not.
  std::string_view last_key() const noexcept { return cells_.back().key; }

  // Of a place in the batch. A long row is fetched only here, as far as the plan decodes it.
  std::string_view key(size_t place) const noexcept { return cells_[place].key; }
  std::string_view row(size_t place, const DecodePlan& wanted) {
    VORLANE_CHECK(reads_rows_, "a row is read of which the plan wants only the key");
    long_rows_.fetch(first_cell_ + place, wanted);
    return cells_[place].value;
  }

  // What was read so far of rows that lie in chains.
  uint64_t bytes_of_long_rows() const noexcept { return long_rows_.bytes_read(); }
  // Whether no row comes any more because of the limit.
  bool is_at_limit() const noexcept { return left_.rows == 0 && equal_prefix_.empty(); }
  // Whether it is known already that the next batch fails.
  bool has_failed() const noexcept { return failure_ != nullptr; }

  // Says that the rows of the batch behind this place have not been looked at.
  void take_up_to(size_t place) noexcept { taken_ = first_cell_ + place; }

  // It seems to be at its end when the path has read so many rows and all of them have come.
  void pause_after(uint64_t rows) noexcept { pause_after_ = rows; }

 private:
  struct Memory {
    RowRun run;
    LeafColumns columns;
    Batch batch;
  };

  RowRun& run() noexcept { return memory_->run; }
  bool next_cells(size_t wanted);
  bool read_run(size_t wanted);
  bool keep_equal_cells();
  void test();
  void decode(const DecodePlan& plan);
  void apply_limit();

  PathRows& path_;
  BatchReader& reader_;
  const TableRead& read_ = reader_.read();
  const bool reads_rows_;  // and not only their keys
  Scratch<Memory> memory_;
  LongRows long_rows_;

  RowLimit left_;
  uint64_t pause_after_ = UINT64_MAX;
  std::string equal_prefix_;  // of the keys of the rows that still come behind the limit; empty: none does

  // The cells of the batch are a stretch of the run.
  std::span<LeafCell> cells_;
  size_t first_cell_ = 0, next_cell_ = 0;
  // The last cell of the run that counts as visited. Nothing: all that were read.
  std::optional<size_t> taken_;

  std::exception_ptr failure_;       // behind the rows of the batch
  std::exception_ptr path_failure_;  // behind the cells of the run
};

}  // namespace vorlane
