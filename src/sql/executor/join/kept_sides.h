#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "sql/executor/join/keyed_reads.h"
#include "sql/executor/kept/run_costs.h"
#include "sql/executor/query_context.h"
#include "sql/planner/join_plan.h"
#include "sql/value/column_rows.h"

namespace vorlane {

// The tables in which run after run of one join looks for the partners of a few keys.
//
//   SELECT name, (SELECT sum(l.price) FROM orders o JOIN lines l ON l.oid = o.id WHERE o.cid = c.id)
//   FROM customers c
//
// The join runs for each customer, who has three orders, and wants the lines of these. Without an index on
// l.oid each run would read all 50,000 lines. So the second one keeps them, hashed by `oid`, for itself and
// the others. With an index it takes some 400 customers until that pays: to find the lines of three orders
// costs as much as reading 120 lines.
//
// Where no key leads to few rows of a table, each run reads it whole. So the second one keeps what it reads.
//
// The database does not change meanwhile.
class KeptSides {
 public:
  // What one run wants of the table that a link leads to.
  struct Search {
    const JoinPlan::Link& link;
    std::span<const Value> keys;
    uint64_t all_rows;                     // of the table
    uint64_t most_work;                    // of searches, before it is worth reading these
    bool has_tree;                         // that finds the rows of a key
    std::function<ColumnRows()> read_all;  // those that meet its conditions
    BatchProducer find;                    // those of them that have one of the keys
  };

  // `reads` are of this plan. `parts` carries sides without a tree from one statement to the next; it may be
  // null. It and the first two outlive this.
  KeptSides(const QueryContext& queries, const SelectStmt& select, std::shared_ptr<const JoinPlan> plan,
            std::shared_ptr<KeyedReads> reads, KeptParts* parts);

  // By which a run reads what is not kept.
  KeyedReads& reads() const noexcept { return *reads_; }

  // Hands on the rows that have one of the keys, in their order.
  void hand_to(const Search& search, const BatchSink& sink);
  // Hands on all rows of a source that is a table, which `read` gives.
  void hand_whole_to(uint32_t source, const BatchProducer& read, const BatchSink& sink);

 private:
  struct Side;
  struct SeenSide;
  struct State {
    explicit State(Txn& txn) : costs(txn) {}

    RunCosts costs;  // of the searches so far
    bool is_refused = false;
    std::shared_ptr<Side> side = nullptr;
  };

  struct Whole {
    bool was_read = false;
    bool is_refused = false;  // it takes too much memory
    std::optional<ColumnRows> rows = std::nullopt;
  };

  void find_side(const Search& search, State& state) const;
  std::shared_ptr<Side> read(const Search& search, const CancelFlag* cancel) const;
  std::shared_ptr<Side> recall_or_read(const Search& search) const;
  bool is_worth_a_part(const Search& search) const noexcept;

  const QueryContext& queries_;
  const SelectStmt& select_;
  const std::shared_ptr<const JoinPlan> plan_;
  const std::shared_ptr<KeyedReads> reads_;
  KeptParts* const parts_;
  std::deque<State> states_;  // by link; empty before the first search
  std::vector<Whole> whole_;  // by source; empty before the first one is read
};

}  // namespace vorlane
