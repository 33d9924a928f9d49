#pragma once

#include <optional>
#include <span>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/executor/select/made_source.h"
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
// With LIMIT it may be the other way round. For the first 3 of all orders it is enough to look up their
// customers, so that table waits, and perhaps it is never read.
//
// Its calls come in this order:
//
//   keep_first_rows   where LIMIT wants the first rows of one table: perhaps a few of them are enough
//   find_wanted       for each source that is no table, before that is made
//   let_tables_wait   where the reader may have enough soon
//   keep_sources      then the rows are there
//
// Rows are as wide as their source, and in its order wherever that can be seen. It refers to what it is
// given.
class JoinReader {
 public:
  // `made` has an entry for each source, which is empty unless that is made, or until it is. `sides` may be
  // null.
  JoinReader(const QueryContext& queries, const JoinPlan& plan, std::span<const MadeSource> made,
             KeptSides* sides);

  // About how much would be read: whether keys lead to all that is wanted of the tables, and that is little.
  // The first source ends after the limit where the plan lets it.
  bool reads_few_entries(uint64_t limit) const;

  // Makes the join one over so many of the plan's `first_rows`. False: it takes no less work to join all.
  bool keep_first_rows(uint64_t limit);

  // What the join wants of a source that is still to be made, from so many entries. The keys of tables and of
  // sources before it tell that if these are small beside it, and they are kept from then on.
  WantedOutput find_wanted(uint32_t source, uint64_t entries);

  // Those to which keys lead from the sources before them.
  void let_tables_wait();
  // False when that shows that the join has no rows.
  bool keep_sources();

  // After that: the source to begin with, which is the largest where the plan leaves a choice, and its rows.
  uint32_t first() const noexcept { return first_; }
  void hand_first_to(const BatchSink& sink);
  // Whether these come in the order of the plan's `limited_by`. It is known before the first of them comes.
  bool first_is_ordered() const noexcept { return first_is_ordered_; }

  // And those of the others. One that waits is read now.
  const ColumnRows& rows(uint32_t source);
  std::span<const uint64_t> row_counts() const noexcept { return counts_; }

  // Whether it is not read before the join, as LIMIT may end that soon: its rows are looked up for a few left
  // rows at a time.
  bool waits(uint32_t source) const noexcept { return states_[source].waits_for != nullptr; }
  // Those that the rows of a step's left batch may want. Nothing: by now it pays to read all.
  std::optional<ColumnRows> look_up(uint32_t source, const Batch& left);

  // Whether it is no table, and has more rows than are worth keeping.
  bool is_too_large(uint32_t source) const noexcept { return states_[source].is_too_large; }
  // Then this makes those that left rows may want by these links.
  ColumnRows make_for(const ColumnRows& left, uint32_t source, std::span<const JoinPlan::Link* const> links);

 private:
  struct State {
    bool is_estimated = false;
    bool is_kept = false;
    bool has_been_asked = false;  // whether few of its rows have partners
    bool is_too_large = false;
    uint64_t all_rows = 0;           // whether they meet its conditions or not
    std::optional<ColumnRows> rows;  // nothing: the made ones serve as they are
    const JoinPlan::Link* waits_for = nullptr;
    uint64_t look_ups = 0;  // while it waits: keys and rows so far
  };

  bool is_table(uint32_t source) const noexcept { return plan_.sources[source].table != nullptr; }
  void estimate(uint32_t source);
  bool narrows(const JoinPlan::Link& link) const;
  bool leads_to_rows(const JoinPlan::Link& link) const;
  uint64_t expect_partners(const JoinPlan::Link& link) const;
  bool should_keep(uint32_t source) const;
  std::optional<uint32_t> choose_next() const;
  void keep(uint32_t source, size_t most_bytes = SIZE_MAX);
  void read(uint32_t source, const BatchSink& sink);
  void read_made(uint32_t source, const BatchSink& sink);
  Expr has_partner(const JoinPlan::Link& link, std::span<const Value> keys) const;
  void search(uint32_t source, const BatchSink& sink);
  const TableColumn& column_of(const JoinPlan::Link& link) const;
  void scan(uint32_t source, std::vector<Expr> conditions, const BatchSink& sink);
  void scan(const TableRead& read, const BatchSink& sink);
  bool may_have_few_keys(uint32_t source, uint64_t few);
  void keep_few_partners(uint32_t source, uint64_t few);
  void add_keys(const JoinPlan::Link& link, uint64_t most, std::vector<Expr>& conditions);
  std::optional<std::vector<Value>> find_keys(const JoinPlan::Link& link, const BatchProducer& from) const;
  std::optional<std::vector<Value>> find_keys_in_left(const JoinPlan::Link& link, const Batch& left) const;
  bool suit_table(const JoinPlan::Link& link, std::span<const Value> keys) const;
  bool leave_most_rows(const JoinPlan::Link& link, std::span<const Value> keys) const;

  const QueryContext& queries_;
  const JoinPlan& plan_;
  const std::span<const MadeSource> made_;
  KeptSides* const sides_;
  std::vector<State> states_;
  // Of the rows that are kept; until then, of those that are expected. Of a source that is too large, some.
  std::vector<uint64_t> counts_;
  uint32_t first_ = 0;
  bool first_is_ordered_ = false;
};

}  // namespace vorlane
