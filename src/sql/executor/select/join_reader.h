#pragma once

#include <optional>
#include <span>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"
#include "sql/executor/select/first_rows.h"
#include "sql/executor/select/made_source.h"
#include "sql/executor/select/source_test.h"
#include "sql/planner/join_plan.h"

namespace vorlane {

class KeptSides;

// Reads the sources for one run of a JoinPlan, the smallest first, so that it can spare most of a large one.
//
//   SELECT ... FROM orders o JOIN customers c ON c.id = o.cid WHERE c.city = 'Lyon'
//
//   customers   12 rows, by the index on city. They are kept as columns until the join ends.
//   orders      a million. 12 keys are fewer than an eighth of that, so `cid IN (...)` becomes one more
//               condition of the read, which the index on cid serves. These rows stream through the join and
//               are never held.
//
// A source that is no table hears the same conditions before it is made. Nobody knows how many rows it will
// have, so it has its turn behind all that would help it: what has fewer rows than it pays to look up.
//
// Rows are as wide as their source, and in its order wherever that can be seen. It refers to what it is
// given.
class JoinReader {
 public:
  // Both spans have an entry for each source: the stream of one that is to be made, and what has been made.
  // `sides` may be null.
  JoinReader(const QueryContext& queries, const SelectStmt& select, const JoinPlan& plan,
             std::span<StreamPtr> open, std::span<MadeSource> made, KeptSides* sides);

  // Makes the join one over so many of the plan's `first_rows`, if these take less work than all.
  RanOver keep_first_rows(uint64_t count);
  // Whether that spares little: no keys lead to the rows of large tables, so these are read all the same.
  bool reads_others_whole() const;

  // What leaves out rows of a table that is small beside the others, before these are read. May be null.
  void set_test(const SourceTest* test) noexcept { test_ = test; }

  // After that the rows are there. False when there are none of a source that the join needs.
  bool keep_sources();

  // The source to begin with, which is the largest where the plan leaves a choice, and its rows.
  uint32_t first() const noexcept { return first_; }
  void hand_first_to(const BatchSink& sink);

  // And those of the others.
  const ColumnRows& rows(uint32_t source);
  std::span<const uint64_t> row_counts() const noexcept { return counts_; }

  // Whether it is no table, and has more rows than are worth keeping.
  bool is_too_large(uint32_t source) const noexcept { return states_[source].is_too_large; }
  // Then this makes those that left rows may want by these links.
  ColumnRows make_for(const ColumnRows& left, uint32_t source, std::span<const JoinPlan::Link* const> links);

 private:
  struct State {
    bool is_kept = false;
    bool is_too_large = false;
    bool has_failed = false;         // so the others are read first
    uint64_t all_rows = 0;           // whether they meet its conditions or not
    std::optional<ColumnRows> rows;  // nothing: the made ones serve as they are
  };

  bool is_table(uint32_t source) const noexcept { return plan_.sources[source].table != nullptr; }
  bool is_to_be_made(uint32_t source) const noexcept { return open_[source] != nullptr; }
  bool has_made(uint32_t source) const noexcept {
    return made_[source].relation != nullptr && !made_[source].streams();
  }
  void estimate(uint32_t source);
  uint64_t expect_rows(uint32_t source) const;
  uint64_t rows_that_narrow(uint32_t source) const;
  uint64_t expect_partners(const JoinPlan::Link& link) const;
  bool narrows(const JoinPlan::Link& link) const;
  bool should_keep(uint32_t source) const;
  std::optional<uint32_t> choose_next() const;
  uint64_t most_first_rows() const;
  uint64_t partners_of_first_row() const;
  RanOver make_first_rows(uint64_t count);
  void make(uint32_t source);
  void keep(uint32_t source, size_t most_bytes = SIZE_MAX);
  void read(uint32_t source, const BatchSink& sink);
  bool is_tested(uint32_t source) const;
  void read_made(uint32_t source, const BatchSink& sink);
  Expr has_partner(const JoinPlan::Link& link, std::span<const Value> keys) const;
  void search(uint32_t source, const BatchSink& sink);
  const TableColumn& column_of(const JoinPlan::Link& link) const;
  void scan(uint32_t source, std::vector<Expr> conditions, const BatchSink& sink);
  std::vector<Expr> find_own_conditions(uint32_t source) const;
  void add_keys(uint32_t source, std::vector<Expr>& conditions);
  std::optional<std::vector<Value>> find_keys(const JoinPlan::Link& link, const BatchProducer& from) const;
  std::optional<std::vector<Value>> find_keys_in_left(const JoinPlan::Link& link, const Batch& left) const;
  bool suit_table(const JoinPlan::Link& link, std::span<const Value> keys) const;
  bool leave_most_rows(const JoinPlan::Link& link, std::span<const Value> keys) const;

  const QueryContext& queries_;
  const SelectStmt& select_;
  const JoinPlan& plan_;
  const std::span<StreamPtr> open_;
  const std::span<MadeSource> made_;
  KeptSides* const sides_;
  const SourceTest* test_ = nullptr;
  std::vector<State> states_;
  // How many rows each source has: the expected number until it is kept; if it is too large, those read so
  // far.
  std::vector<uint64_t> counts_;
  uint32_t first_ = 0;
};

// About how much a run would read, which ends after `limit` rows where the plan lets it: whether keys lead to
// all that is wanted of the tables, and that is little.
bool reads_few_entries(const QueryContext& queries, const JoinPlan& plan, uint64_t limit);

}  // namespace vorlane
