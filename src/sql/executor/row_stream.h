#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "sql/planner/known_column.h"
#include "sql/planner/lasts.h"
#include "sql/planner/relation.h"

namespace vorlane {

class Turn;
struct WantedOutput;

// A query, or an item of FROM, that is open: its columns are known, and what must be there before its first
// row has been made. It refers to the context and the tree that it was opened with, and serves their thread.
class RowStream {
 public:
  explicit RowStream(std::vector<SourceColumn> columns = {}) : columns(std::move(columns)) {}
  RowStream(const RowStream&) = delete;
  RowStream& operator=(const RowStream&) = delete;
  virtual ~RowStream() = default;

  // A run is one call of either. The first hands on the rows as a BatchProducer does.
  virtual void hand_to(const BatchSink& sink) = 0;
  virtual ColumnRows take_rows();

  // Gets ready for another run, with the same columns. Since the last one the values of the rows around the
  // query may have changed, and the rows of a WITH entry that no subquery reads; nothing else may. False: it
  // holds what was good for that run only.
  bool reopen() { return lasts_ != Lasts::OneRun && reopen_sources(); }
  // Says that it holds something which is good for no longer.
  void limit_to(Lasts lasts) noexcept { lasts_ = std::min(lasts_, lasts); }

  // Leaves out rows that the reader does not want, as far as that spares work. To be called before the first
  // run; the order of the others stays. False: it makes all.
  virtual bool narrow(const WantedOutput&) { return false; }

  // What the stream knows of its columns. Empty: nothing.
  virtual std::vector<KnownColumn> known_output() const { return {}; }

  // How many entries the tables have of which it makes its rows, whether keys lead to these or not.
  virtual uint64_t count_entries() const { return 0; }

  // For what it refers to and nobody else has, and how long that is good.
  void keep_alive(std::shared_ptr<const void> thing, Lasts lasts) {
    kept_alive_.push_back(std::move(thing));
    limit_to(lasts);
  }

  std::vector<SourceColumn> columns;  // whoever has opened it may rename them

 private:
  // What does not say how it gets ready serves one run.
  virtual bool reopen_sources() { return false; }

  Lasts lasts_ = Lasts::Always;
  std::vector<std::shared_ptr<const void>> kept_alive_;
};

using StreamPtr = std::unique_ptr<RowStream>;

// Rows that can be made anew are not kept where they take more memory than this: 256 MB, or an eighth of what
// the process could use when it first asked.
size_t most_kept_bytes();

// Of the rows that the relation has when a run begins,
StreamPtr open_shared_rows(std::shared_ptr<const Relation> relation);
// and of rows that were made for one run.
StreamPtr open_made_rows(Relation relation);

// Runs it.
Relation read_all(StreamPtr stream);
// Adds its rows to `rows`, for who can also do without. False when there are more than `most_rows`, or they
// take more than `most_bytes`: then some are missing.
bool read_up_to(RowStream& stream, uint64_t most_rows, ColumnRows& rows,
                size_t most_bytes = most_kept_bytes());

// Hands on what `produce` gives. False where it fails before it has handed on any row: another way may find
// that the one which fails is not wanted.
bool try_to_hand_on(const BatchProducer& produce, const BatchSink& sink);

// A sink for the rows that a turn makes. These cannot be taken back, so from the first of them on it lasts as
// long as it takes. It refers to both.
BatchSink hand_on_from(Turn& turn, const BatchSink& sink);

// A stream for each of many runs, which is the same one as long as that serves. A run that fails takes it
// along.
class RepeatedQuery {
 public:
  explicit RepeatedQuery(std::function<StreamPtr()> open) : open_(std::move(open)) {}

  // Both give the columns, which are good until the next call.
  const std::vector<SourceColumn>& hand_to(const BatchSink& sink);
  const std::vector<SourceColumn>& find_columns();

 private:
  StreamPtr open_next();

  const std::function<StreamPtr()> open_;
  StreamPtr stream_;  // null before the first run, and during each
};

}  // namespace vorlane
