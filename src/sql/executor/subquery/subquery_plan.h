#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "sql/executor/kept/run_costs.h"
#include "sql/executor/kept_parts.h"
#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"
#include "sql/executor/scan/read_rows.h"
#include "sql/executor/subquery/outer_references.h"

namespace vorlane {

class KeptAnswers;
class KeptSource;

// A query that is planned once and runs for one row around it after the other: the values of that row are its
// parameters. Where runs are many, their answers are made together and kept, or else the rows of the source
// that each would read or make anew.
//
// It serves one step of a statement. All that it is given outlives it and stays where it is.
class SubqueryPlan {
 public:
  // Of the node's subquery.
  SubqueryPlan(const QueryContext& around, Expr& node, OuterReferences& references);
  SubqueryPlan(const QueryContext& around, const SelectQuery& lateral, OuterReferences& references);
  ~SubqueryPlan();

  // What the references have read, for the next run. Until then all of the row is NULL.
  void set_values(std::span<const Value> values);
  // The same for values to which the answer is known. False: it is not.
  bool knows_answer_to(std::span<const Value> values);
  // Whether the answer is known, and takes less time than to remember what it gives. That of many rows does
  // not, unless somebody only asks whether there is one.
  bool knows_short_answer_to(std::span<const Value> values);

  // A run for them. It gives the columns, which are good until the next one.
  const std::vector<SourceColumn>& hand_to(const BatchSink& sink);
  // The same without any rows,
  const std::vector<SourceColumn>& find_columns() { return query_.find_columns(); }
  // and whether there would be one.
  bool has_row();

  // Whether it has run often, and each run aggregates rows of a table that a key or a hash leads to.
  bool can_group_runs();
  // Then this does many runs together, whose values lie one behind the other. Some get no value: those that
  // read no rows or many, and all when one fails. Who wants it asks for that run, and meets its failure.
  void run_grouped(std::span<const Value> values, const std::function<void(size_t run, Value value)>& take);

  // What each has taken, in rows that are read in order; 0: nobody knows.
  uint64_t cost_of_run() const noexcept { return costs_ ? costs_->of_one_run() : 0; }

  const CancelFlag* cancel() const noexcept { return queries_.cancel(); }

 private:
  SubqueryPlan(const QueryContext& around, OuterReferences& references, const Expr* node,
               std::function<StreamPtr()> open);

  bool find_kept_rows();
  uint64_t work_to_plan();
  RunCosts::Run watch_run();
  const std::vector<SourceColumn>* hand_kept_to(const BatchSink& sink);
  bool finds_row(const TableRead& search);
  void plan_grouping();
  const ColumnRows& add_runs_over_kept_rows(std::span<const Value> values);
  ColumnRows add_runs_over_named_rows(std::span<const Value> values);

  OuterReferences& references_;
  Row parameters_;
  StatementContext context_;  // with these
  KeptParts parts_;           // of dear runs, where the statement keeps none
  QueryContext queries_;

  const Expr* const node_ = nullptr;   // that asks; null: a LATERAL query
  const SelectStmt* block_ = nullptr;  // null: the query is more than that
  RepeatedQuery query_;
  std::optional<std::unique_ptr<TableRead>> search_;  // for `has_row`; null: more than WHERE decides
  BoundCondition search_condition_;

  uint64_t runs_ = 0;
  std::optional<RunCosts> costs_;         // of those that find out for themselves, from the second on
  std::optional<uint64_t> work_to_plan_;  // in each run, what its joins make; nothing: there are few

  std::optional<std::unique_ptr<KeptAnswers>> answers_;  // null: there are none
  std::optional<std::span<const uint32_t>> answer_;      // to the next run, if it is known

  std::optional<std::optional<SelectStmt>> over_joined_;  // the block over the joined rows, which can be kept
  std::unique_ptr<KeptSource> kept_;                      // null: each run reads the source itself
  uint64_t next_try_ = 0;                                 // to keep it, when the runs have cost so much
  bool reads_kept_rows_ = false;                          // the next run does,
  uint64_t cost_of_kept_runs_ = 0;                        // and what those take that have, beside `costs_`

  struct Grouping;
  std::optional<std::unique_ptr<Grouping>> grouping_;  // null: runs cannot be grouped
};

}  // namespace vorlane
