#pragma once

#include <optional>
#include <span>
#include <vector>

#include "sql/executor/select/first_rows_reader.h"
#include "sql/executor/select/join_sources.h"
#include "sql/executor/select/source_filter.h"
#include "sql/planner/join_order.h"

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
  // `sources` have what is open or made of each by now. What this makes of one with all its rows goes to
  // `whole`, too, for later runs. `sides` may be null.
  JoinReader(const QueryContext& queries, const SelectStmt& select, const JoinPlan& plan,
             std::vector<JoinSource> sources, std::vector<RelationPtr>& whole, KeptSides* sides);
  JoinReader(const JoinReader&) = delete;
  JoinReader& operator=(const JoinReader&) = delete;

  // What it takes to join all rows: each table is read, or those of its rows to which others lead.
  uint64_t expect_work() const;
  // Whether it seems to be less work to join so many of the plan's `first_rows`.
  bool saves_work(uint64_t count) { return first_rows_.saves_work(count); }
  // Makes this a join over so many of the first rows, if that way leads to them.
  RanOver keep_first_rows(uint64_t count, FirstRowsBy way) { return first_rows_.keep_first_rows(count, way); }

  // Whether the joins, made as they are written, give their rows in the order of `sorted_keys`.
  bool gives_order() const { return plan_.first_rows && first_rows_.gives_order(); }

  // What leaves out rows before they are joined, where this saves work. May be null.
  void set_filter(SourceFilter* filter) noexcept { filter_ = filter; }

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
  std::optional<uint32_t> choose_next() const;
  bool should_keep(uint32_t source) const;
  void make_or_wait(uint32_t source);
  void make(uint32_t source);
  void add_keys(uint32_t source, std::vector<Expr>& conditions);
  void make_and_keep(uint32_t source);
  void keep(uint32_t source, size_t most_bytes = SIZE_MAX);
  void read(uint32_t source, const BatchSink& sink);
  bool has_filter(uint32_t source) const noexcept;
  double expect_work_behind() const;
  void test_kept_sources();
  bool leave_out_strangers_before(double work);
  bool leave_out_strangers(double most);
  uint64_t count_kept_rows() const;
  bool keep_partners(uint32_t source, double most);
  std::optional<Expr> find_partner_condition(uint32_t source);
  void test_kept_rows(uint32_t source);
  bool leave_out_unwanted();
  bool filter_leaves_none() const;
  void read_made(uint32_t source, const BatchSink& sink);

  const QueryContext& queries_;
  const SelectStmt& select_;
  const JoinPlan& plan_;
  std::vector<RelationPtr>& whole_;
  KeptSides* const sides_;
  SourceFilter* filter_ = nullptr;
  JoinSources sources_;
  FirstRowsReader first_rows_;
  bool has_kept_sources_ = false;
  uint32_t first_ = 0;
};

}  // namespace vorlane
