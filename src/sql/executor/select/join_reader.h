#pragma once

#include <map>
#include <optional>
#include <span>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"
#include "sql/executor/select/first_rows.h"
#include "sql/executor/select/made_source.h"
#include "sql/executor/select/source_filter.h"
#include "sql/planner/join_order.h"
#include "sql/planner/join_plan.h"

namespace vorlane {

class KeptSides;

// A source of a join during one run.
struct JoinSource {
  StreamPtr open;             // of one that is no table, until it is made
  MadeSource made;            // after that
  uint64_t all_rows = 0;      // whether they meet its conditions or not
  uint64_t passing_rows = 0;  // an expected number until it is kept; if it is too large, those read so far
  bool has_failed = false;    // so the others are read first
  bool is_too_large = false;
  bool is_kept = false;
  std::optional<ColumnRows> rows = {};  // when it is kept; nothing: the made ones serve as they are

  bool is_to_be_made() const noexcept { return open != nullptr; }
  bool has_rows() const noexcept { return is_kept || made.relation != nullptr; }
  const ColumnRows& kept_rows() const noexcept { return rows ? *rows : made.relation->rows; }
};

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
  // `sources` have what is open or made of each by now. What this makes of one with all its rows goes to
  // `whole`, too, for later runs. `sides` may be null.
  JoinReader(const QueryContext& queries, const SelectStmt& select, const JoinPlan& plan,
             std::vector<JoinSource> sources, std::vector<RelationPtr>& whole, KeptSides* sides);

  // What it takes to join all rows: each table is read, or those of its rows to which others lead.
  uint64_t expect_work() const;
  // Whether it seems to be less work to join so many of the plan's `first_rows`.
  bool saves_work(uint64_t count);
  // Makes this a join over so many of the first rows, if that way leads to them.
  RanOver keep_first_rows(uint64_t count, FirstRowsBy way);

  // What leaves out rows of a table that is small beside the others, before these are read. May be null.
  void set_filter(const SourceFilter* filter) noexcept { filter_ = filter; }

  // Reads the sources, once and after all that stands above. False when one that the join needs has no rows.
  // Else what stands below may be called.
  bool keep_sources();

  // The source to begin with, since it need not be kept: the largest where the plan leaves a choice.
  uint32_t first() const noexcept { return first_; }
  // Keeps it all the same. False if that takes too much memory.
  bool try_to_keep(uint32_t source);
  // For the one with which the join does begin.
  void hand_to(uint32_t source, const BatchSink& sink);

  // The rows of any source, and what is there of each.
  const ColumnRows& rows(uint32_t source);
  std::vector<SourceRows> source_rows() const;

  // Whether the source is no table, and has more rows than are worth keeping.
  bool is_too_large(uint32_t source) const noexcept { return sources_[source].is_too_large; }
  // Makes the rows of such a source that left rows may want by these links.
  ColumnRows make_for(const ColumnRows& left, uint32_t source, std::span<const JoinPlan::Link* const> links);

 private:
  // What it takes to look up one row of a source, and to read all.
  struct Work {
    uint64_t one, all;
  };

  bool is_table(uint32_t source) const noexcept { return plan_.sources[source].table != nullptr; }
  void estimate(uint32_t source);
  uint64_t expect_rows(uint32_t source) const;
  uint64_t rows_that_narrow(uint32_t source) const;
  uint64_t expect_partners(const JoinPlan::Link& link) const;
  bool narrows(const JoinPlan::Link& link) const;
  Work work_for(uint32_t source) const;
  bool should_keep(uint32_t source) const;
  std::optional<uint32_t> choose_next() const;
  uint64_t partners_of_first_row() const;
  bool narrow_first_rows(uint64_t count);
  void keep_small_tables(uint64_t most_rows);
  uint64_t expect_joined(uint32_t source) const;
  bool is_less_work(uint64_t count) const;
  bool ends_join(uint32_t source) const;
  RanOver make_first_rows(uint64_t count, FirstRowsBy way);
  void make(uint32_t source);
  void keep(uint32_t source, size_t most_bytes = SIZE_MAX);
  void read(uint32_t source, const BatchSink& sink);
  bool is_filtered(uint32_t source) const;
  void read_made(uint32_t source, const BatchSink& sink);
  void search(uint32_t source, const BatchSink& sink);
  ValueTag type_of(const JoinPlan::Link& link) const;
  void scan(uint32_t source, std::vector<Expr> conditions, const BatchSink& sink);
  std::vector<Expr> find_own_conditions(uint32_t source) const;
  void add_keys(uint32_t source, std::vector<Expr>& conditions);
  std::vector<Expr> find_bounds(uint32_t source) const;
  void add_either_keys(uint32_t source, std::vector<Expr>& conditions) const;
  std::optional<std::vector<Value>> work_out_keys(const JoinPlan::Link& link,
                                                  const BatchProducer& from) const;
  const std::optional<std::vector<Value>>& keys_of_kept(const JoinPlan::Link& link) const;
  bool have_type_of(const JoinPlan::Link& link, std::span<const Value> keys) const;
  bool leave_most_rows(const JoinPlan::Link& link, std::span<const Value> keys) const;
  std::optional<uint64_t> count_partners(const JoinPlan::Link& link, std::span<const Value> keys) const;

  const QueryContext& queries_;
  const SelectStmt& select_;
  const JoinPlan& plan_;
  std::vector<RelationPtr>& whole_;
  KeptSides* const sides_;
  const SourceFilter* filter_ = nullptr;
  std::vector<JoinSource> sources_;
  std::optional<Expr> first_where_;      // of the plan's `first_rows`, with the keys that small tables have,
  std::optional<TableRead> first_read_;  // and the way to these
  mutable std::map<const JoinPlan::Link*, std::optional<std::vector<Value>>> keys_of_kept_;
  bool has_kept_sources_ = false;
  uint32_t first_ = 0;
};

// About how many entries a run steps over of the table of which it reads most, if it ends after `limit` rows
// where the plan lets it. UINT64_MAX: not all sources are tables.
uint64_t estimate_entries(const QueryContext& queries, const JoinPlan& plan, uint64_t limit);

}  // namespace vorlane
