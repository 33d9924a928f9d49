#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/executor/select/block.h"
#include "sql/executor/subquery/outer_references.h"

namespace vorlane {

class KeptSource;
class TableRead;
struct TableSelect;

// A block that is planned once and runs for one row around it after the other: the values of that row are its
// parameters. Where runs are many and each would read or make the same source anew, its rows are kept.
//
// It serves one step of a statement. All that it is given outlives it and stays where it is; the block is
// changed.
class SubqueryPlan {
 public:
  SubqueryPlan(const QueryContext& queries, SelectStmt& subquery, OuterReferences& references);
  ~SubqueryPlan();

  // Before each run of a subquery that reads the row around it.
  void set_row(std::span<const Value> row);

  Relation run();
  // Whether a run would give any.
  bool has_row();

 private:
  void plan();
  void keep_source();
  Relation select_from_kept_rows();
  Relation join_kept_rows();

  const QueryContext& queries_;
  SelectStmt& subquery_;
  OuterReferences& references_;

  bool is_planned_ = false;
  bool is_simple_ = false;  // it has neither joins nor subqueries
  bool only_where_varies_ = false;
  TablePtr table_;                          // that a simple block reads; else null
  std::unique_ptr<TableSelect> select_;     // over this table, for `run`
  std::unique_ptr<TableRead> search_;       // for `has_row`, where nothing but WHERE decides
  Row values_;                              // that it reads of the current row
  int runs_ = 0;                            // until there are enough to keep the source
  std::unique_ptr<KeptSource> kept_;        // null: each run reads the source itself
  std::span<const uint32_t> candidates_;    // its rows that may match the current row
  std::vector<uint32_t> passed_;            // scratch: those of them that do
  std::optional<SelectBlock> after_where_;  // of the last run
};

}  // namespace vorlane
