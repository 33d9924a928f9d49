#pragma once

#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "sql/planner/relation.h"

namespace vorlane {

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
  bool reopen() { return serves_again_ && reopen_sources(); }
  void limit_to_one_run() noexcept { serves_again_ = false; }

  // Leaves out rows that the reader does not want, as far as that spares work. To be called before the first
  // run; the order of the others stays. False: it makes all.
  virtual bool narrow(const WantedOutput&) { return false; }

  // For what it refers to and nobody else has.
  void keep_alive(std::shared_ptr<const void> thing) { kept_alive_.push_back(std::move(thing)); }

  std::vector<SourceColumn> columns;  // whoever has opened it may rename them

 private:
  virtual bool reopen_sources() { return true; }

  bool serves_again_ = true;
  std::vector<std::shared_ptr<const void>> kept_alive_;
};

using StreamPtr = std::unique_ptr<RowStream>;

// Of the rows that the relation has when a run begins,
StreamPtr open_shared_rows(std::shared_ptr<const Relation> relation);
// and of rows that were made for one run.
StreamPtr open_made_rows(Relation relation);

// Runs it.
Relation read_all(StreamPtr stream);

// A stream for each of many runs, which is the same one as long as that serves.
class RepeatedQuery {
 public:
  explicit RepeatedQuery(std::function<StreamPtr()> open) : open_(std::move(open)) {}

  // Good until the next call.
  RowStream& open_next();

 private:
  const std::function<StreamPtr()> open_;
  StreamPtr stream_;
};

}  // namespace vorlane
