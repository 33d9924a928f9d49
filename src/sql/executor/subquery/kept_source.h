#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "sql/eval/row_evaluator.h"
#include "sql/executor/kept/hashed_rows.h"
#include "sql/executor/kept/run_costs.h"
#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"
#include "sql/planner/join_keys.h"
#include "sql/tree/query.h"

namespace vorlane {

// All columns of the table that a name in the block can mean. Nothing: all that it has.
std::optional<std::vector<ColumnPosition>> find_named_columns(const SelectStmt& subquery,
                                                              const TableSchema& table);

// Spares the runs of a subquery from searching its first source anew each time.
//
//   SELECT (SELECT count(*) FROM b WHERE b.day = a.day + 3 AND b.price > a.price) FROM a
//
// With 10,000 rows in each table, one for each day, and no index on b.day, 10,000 runs would read 100
// million rows. So when a few have read `b`, and it is clear that runs are many and dear, the next one has it
// read once more and hashed by day. From then on a run is the same block over another source: a relation with
// nothing but the rows of its day.
//
// The result is the one that searching would give, errors included. Where that is not sure, a run searches.
// Only an ON that may fail can meet fewer rows than it would.
class KeptSource {
 public:
  // For the subquery of a node, or for a LATERAL one without. Nothing is read yet. Null where keeping gains
  // nothing, or the source is another one each time. The context has the parameters of some run. It outlives
  // this, and so do the block and the costs of the runs that search the source themselves.
  static std::unique_ptr<KeptSource> plan(const QueryContext& queries, const SelectStmt& subquery,
                                          const Expr* node, const RunCosts& costs);

  KeptSource(const QueryContext& queries, const SelectStmt& subquery, const RunCosts& costs, TablePtr table);

  // Chooses the rows for the present parameters. When the runs have cost as much as reading will, the source
  // is read first. False: the run is better off without.
  bool find_rows();
  // How many these are.
  uint64_t count_rows() const noexcept { return matching_->rows.size(); }
  const std::vector<SourceColumn>& hand_to(const BatchSink& sink) { return query_.hand_to(sink); }

  // For who runs the block himself once the source is hashed: the numbers of the rows that are chosen, but
  // none if they are many.
  bool is_hashed() const noexcept { return hashed_.has_value(); }
  std::span<const uint32_t> find_few_rows();
  const ColumnRows& rows() const noexcept { return hashed_->rows(); }

 private:
  uint64_t count_steady_rows() const;
  bool is_worth_reading() const noexcept;
  void read();
  std::optional<Relation> read_source();
  std::optional<std::span<const uint32_t>> look_up();

  const QueryContext& around_;
  const SelectStmt& subquery_;
  const TablePtr table_;                                      // null: the source is no table
  const std::optional<std::vector<ColumnPosition>> columns_;  // that are read of it; nothing: all
  const std::optional<Expr> steady_;                          // the part of WHERE that all runs have
  // How many entries of the table meet that. Of a view, how many a run does not read, or more if the view has
  // proved larger.
  uint64_t entries_;
  const RunCosts& costs_;
  bool is_read_ = false;

  const ColumnScope no_names_;
  const RowEvaluator evaluate_{around_.context, no_names_};
  JoinKeys keys_;                     // between the parameters and the rows
  std::optional<HashedRows> hashed_;  // nothing when there are no keys, and all rows match
  Row values_;                        // scratch: of the left keys

  std::shared_ptr<Relation> matching_;  // null until the source is read
  QueryContext queries_;                // has a name for them,
  SelectStmt over_matching_;            // which stands in the place of the source
  RepeatedQuery query_;
};

}  // namespace vorlane
