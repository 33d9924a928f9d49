#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/planner/join_plan.h"

namespace vorlane {

// A page of joined tables without the long columns that only its select list reads. These are fetched for the
// rows that are shown:
//
//   before  SELECT n.body, a.name FROM note n JOIN author a ON a.id = n.author ORDER BY a.name LIMIT 20
//   after   SELECT n.id, a.name FROM note n JOIN author a ON a.id = n.author ORDER BY a.name LIMIT 20
//           and the body of each of the 20 notes
//
// The context and the plan of the join outlive it.
class PageByKeys {
 public:
  // Nothing where the block is no such page, or has a subquery in its select list.
  static std::optional<PageByKeys> find(const QueryContext& queries, const SelectStmt& select,
                                        const JoinPlan& plan);

  // The block that gives the keys, and the columns of the other tables.
  const SelectStmt& keys() const noexcept { return keys_; }

  // Hands on the rows that these mean, as the join would make them.
  void hand_to(const ColumnRows& keys, const BatchSink& sink) const;

 private:
  // A table of which columns are fetched.
  struct Fetched {
    std::unique_ptr<const TableRead> read;
    size_t first_key;  // where its key begins among the keys
  };
  // Where a column of the joined rows comes from.
  struct Origin {
    std::optional<size_t> fetched;  // nothing: it stands among the keys
    size_t position;                // there, or in the table
  };

  explicit PageByKeys(const QueryContext& queries) : queries_(queries) {}

  ColumnRows fetch(const Fetched& table, const Batch& keys) const;

  const QueryContext& queries_;
  SelectStmt keys_;
  std::vector<Fetched> fetched_;
  std::vector<Origin> origins_;
};

}  // namespace vorlane
