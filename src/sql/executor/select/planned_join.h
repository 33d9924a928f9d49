#pragma once

#include <memory>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/executor/select/first_rows.h"
#include "sql/executor/select/made_source.h"
#include "sql/executor/select/source_filter.h"
#include "sql/planner/join_plan.h"

namespace vorlane {

class JoinReader;
class KeptSides;
class LateralQuery;

// The items of a block's FROM for one run, joined in an order that spares work.
//
//   FROM colours c CROSS JOIN sizes s JOIN stock t ON t.colour = c.id AND t.size = s.id
//
// As it is written, 1,000 colours and 1,000 sizes make a million pairs, to find 500 that are in stock. So
// `stock` comes second, and the 500 rows are sorted as the text would give them. Who decides:
//
//   plan_join       which orders are allowed, from the text alone (JoinPlan::Order). Here it is any, if the
//                   rows are sorted back.
//   JoinReader      which source streams through the joins. It counts the rows of all, and keeps the others.
//   arrange_steps   in which order these follow. That is the last word.
//
// The rows have only the columns that the rest of the block reads, and may lack those that WHERE would not
// let pass. Apart from that, the block gives what it would give if each join were made as it is written. The
// context and the block outlive it.
class PlannedJoin {
 public:
  // Finds out what the items are. `earlier` is the plan of another run of the very same block under the same
  // catalog, and still lasts: it serves again if it can.
  PlannedJoin(const QueryContext& queries, const SelectStmt& select,
              std::shared_ptr<const JoinPlan> earlier = nullptr);
  PlannedJoin(const PlannedJoin&) = delete;
  PlannedJoin& operator=(const PlannedJoin&) = delete;
  ~PlannedJoin();

  // Any number of threads may share it.
  const std::shared_ptr<const JoinPlan>& plan() const noexcept { return plan_; }

  // All that the items have.
  std::vector<SourceColumn> columns() const;
  std::vector<KnownColumn> known_columns() const;

  // Plans the join anew for `narrower`, which `narrow_block` made and which outlives this. False: nothing has
  // changed, since too much would be read.
  bool narrow(const SelectStmt& narrower, const WantedOutput& wanted);

  // Of all tables in which the items have their rows. Until it has run.
  uint64_t count_entries() const;

  // Hands on the joined rows, as a BatchProducer does. Those of items that are no tables are made first, as
  // far as the join wants them. `sides` is what runs of this plan share, or null, and so may be `filter`.
  void run(const BatchSink& sink, KeptSides* sides = nullptr, SourceFilter* filter = nullptr);

  // The same over so many of the plan's `first_rows`, if that way leads to them.
  RanOver run_over_first_rows(uint64_t count, FirstRowsBy way, const BatchSink& sink, KeptSides* sides,
                              SourceFilter* filter);

  // Whether it hands on the rows in the order of the `sorted_keys` of its first ones.
  bool gives_order() const noexcept { return gives_order_; }
  // The rows of a source while it does so. Null: it keeps none.
  const ColumnRows* kept_rows(uint32_t source) const;

  // What it takes to run over all, as far as the trees tell.
  uint64_t expect_work(KeptSides* sides);

 private:
  class Run;

  // What has been opened of an item that is no table.
  struct OpenItem {
    StreamPtr stream;                       // the next run takes it
    std::unique_ptr<LateralQuery> lateral;  // that reads items before it
  };

  std::unique_ptr<JoinReader> take_reader(KeptSides* sides);
  void run_over(JoinReader& reader, const BatchSink& sink, SourceFilter* filter);
  bool open_for(const JoinPlan& plan);
  JoinItem open(size_t source, std::span<const JoinItem> before);
  JoinItem open_lateral(size_t source, std::span<const JoinItem> before);
  std::vector<JoinItem> items() const;

  const QueryContext& queries_;
  const SelectStmt* select_;
  std::vector<OpenItem> open_;      // by source
  std::vector<RelationPtr> whole_;  // the same: what a run has made of an item with all its rows; mostly null
  std::shared_ptr<const JoinPlan> plan_;
  std::unique_ptr<JoinReader> reader_;  // of the next run; null until somebody asks for that
  bool gives_order_ = false;
  const JoinReader* running_ = nullptr;
};

}  // namespace vorlane
