#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "sql/eval/row_evaluator.h"
#include "sql/executor/kept/hashed_rows.h"
#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"
#include "sql/executor/select/row_window.h"
#include "sql/planner/join_keys.h"
#include "sql/tree/query.h"

namespace vorlane {

// The answers to all runs of a subquery, made as one query. Each of 200,000 bills asks
//
//   SELECT COUNT(*) FROM item i JOIN product p ON p.id = i.product WHERE i.bill = $1 AND p.price > 5
//
// and a run joins a few rows. But the runs differ only in what a column must be equal to:
//
//   SELECT COUNT(*), i.bill FROM item i JOIN product p ON p.id = i.product WHERE p.price > 5 GROUP BY i.bill
//
// So once they have cost as much as this, it runs, and each later run only looks up its answer, which is the
// one that it would find by itself. Without an aggregate that is some rows, where joined ones may be sorted
// and cut:
//
//   SELECT p.name FROM item i JOIN product p ON p.id = i.product WHERE i.bill = $1 ORDER BY i.id DESC LIMIT 1
//   SELECT p.name, i.bill FROM item i JOIN product p ON p.id = i.product ORDER BY i.id DESC
//
// An EXISTS may ask for one more comparison:
//
//   EXISTS (SELECT 1 FROM price s WHERE s.product = $1 AND s.since > $2)
//   SELECT MIN(s.since), MAX(s.since), s.product FROM price s GROUP BY s.product    is either above $2?
//
// One with an OR has a row if it has one for a side of that, so each side has answers of its own:
//
//   EXISTS (SELECT 1 FROM price s WHERE s.product = $1 AND (s.since > $2 OR s.since = $2 AND s.id > $3))
//
// Where it asks another EXISTS about its rows, the answers come from a join of both (`join_searches`).
class KeptAnswers {
 public:
  // For the subquery of a node, or for a LATERAL one without. Null: its runs differ in more. The context
  // outlives this.
  static std::unique_ptr<KeptAnswers> plan(const QueryContext& queries, const SelectStmt& block,
                                           const Expr* node);

  // To be told before each run what all earlier ones have cost, in rows that are read in order, until the
  // answers are made. That is done when it takes no more. False: there will never be any.
  bool prepare(uint64_t cost_of_runs);
  bool are_made() const noexcept { return keys_ && (other_side_ == nullptr || other_side_->are_made()); }
  // Whether they were tried in vain, so that the runs need another way until the next try.
  bool are_far() const noexcept { return are_far_; }
  // Whether it takes much longer to make them than to keep the rows of the runs: these are sorted, or grouped
  // for each side of an OR.
  bool are_dear() const noexcept { return !answer_.order_by.empty() || other_side_ != nullptr; }

  // The numbers of the rows that a run for the present parameters would give. Good until the next call.
  // Nothing: that is not sure, so the run has to tell.
  std::optional<std::span<const uint32_t>> find();
  const ColumnRows& rows() const noexcept { return rows_; }
  const std::vector<SourceColumn>& columns() const noexcept { return columns_; }

 private:
  KeptAnswers(const QueryContext& queries, SelectStmt source, SelectStmt answer, std::vector<Expr> compared,
              std::optional<BinOp> bound, bool shows_order);

  static std::unique_ptr<KeptAnswers> plan_side(const QueryContext& queries, const SelectStmt& block,
                                                const Expr* node);
  bool suits(const RowStream& source, const ColumnScope& scope, const JoinKeys& keys) const;
  // Joins the source by what a run compares with one value. False: there is no such thing.
  bool tie_columns(RowStream& source, const JoinKeys& keys) const;
  bool make_sorted(RowStream& source, const ColumnScope& scope, JoinKeys keys, uint64_t most_rows);
  bool make(RowStream& source, const ColumnScope& scope, JoinKeys keys, uint64_t most_rows);
  std::optional<std::span<const uint32_t>> find_own();
  // Whether each value of the run equals one key at most.
  bool name_one_key_each() const;
  std::optional<std::span<const uint32_t>> find_within_bound(std::span<const uint32_t> ends) const;

  const QueryContext& queries_;
  const SelectStmt source_;           // the rows of all runs, with the columns that the others name
  const SelectStmt answer_;           // what a run makes of its rows
  const std::vector<Expr> compared_;  // what it wants of them
  const std::optional<BinOp> bound_;  // the last of these wants this, and no equality
  std::optional<Expr> of_run_;        // what it says of its own values alone
  const bool aggregates_;
  const bool shows_order_;   // of the rows that a run gives
  const TablePtr table_;     // null: the source is more than one table
  uint64_t next_try_ = 0;    // when the runs have cost so much
  double untied_pairs_ = 0;  // of which the answers may be made
  bool are_far_ = false;
  bool joins_searches_ = false;  // that the runs ask one by one
  bool has_ties_ = false;        // between columns that a run compares with one value

  const ColumnScope no_names_;
  const RowEvaluator evaluate_{queries_.context, no_names_};
  std::optional<RowWindow> window_;  // of the rows of each run
  std::vector<Expr> wanted_;         // keys, over the parameters
  std::vector<ValueTag> key_types_;  // ValueTag::Null for anything
  Row values_;                       // scratch: of these
  std::vector<SourceColumn> columns_;
  ColumnRows rows_;
  std::optional<HashedRows> keys_;       // of the rows
  std::optional<uint32_t> for_no_rows_;  // the last one, which an aggregate gives where a run finds none

  std::unique_ptr<KeptAnswers> other_side_;  // of an OR; null: there is none
};

}  // namespace vorlane
