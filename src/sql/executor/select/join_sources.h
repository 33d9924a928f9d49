#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "sql/executor/join/keyed_reads.h"
#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"
#include "sql/executor/select/made_source.h"
#include "sql/planner/join_plan.h"
#include "sql/value/column_rows.h"

namespace vorlane {

// A source of a join during one run.
struct JoinSource {
  StreamPtr open;             // of one that is no table, until it is made
  MadeSource made;            // after that
  uint64_t all_rows = 0;      // whether they meet its conditions or not
  uint64_t passing_rows = 0;  // an expected number until it is kept; if it is too large, those read so far
  bool has_failed = false;    // so the others are read first
  bool is_too_large = false;
  bool is_kept = false;
  bool is_tested = false;               // by the WHERE behind the joins
  std::optional<ColumnRows> rows = {};  // when it is kept; nothing: the made ones serve as they are

  bool is_to_be_made() const noexcept { return open != nullptr; }
  bool has_rows() const noexcept { return is_kept || made.relation != nullptr; }
  const ColumnRows& kept_rows() const noexcept { return rows ? *rows : made.relation->rows; }
};

// All sources of one run, by their numbers in the plan, and the keys by which the rows of one lead to those
// of another (JoinPlan::Link). By `c.id = o.cid`, the kept customers 4 and 17 have the keys 4 and 17 for the
// column `cid` of the orders. It refers to what it is given. `reads` are what runs of the plan share; may be
// null.
class JoinSources {
 public:
  // Of so many keys the rows are counted, to tell those of all.
  static constexpr size_t kSampledKeys = 8;

  JoinSources(const QueryContext& queries, const JoinPlan& plan, std::vector<JoinSource> sources,
              KeyedReads* reads)
      : queries_(queries), plan_(plan), reads_(reads), sources_(std::move(sources)) {}

  const QueryContext& queries() const noexcept { return queries_; }
  const JoinPlan& plan() const noexcept { return plan_; }
  // The reads that are planned for so many keys. Null: each run plans its own.
  KeyedReads* reads_by(std::span<const Value> keys) const noexcept {
    return KeyedReads::serve(keys) ? reads_ : nullptr;
  }

  uint32_t size() const noexcept { return static_cast<uint32_t>(sources_.size()); }
  JoinSource& operator[](uint32_t source) noexcept { return sources_[source]; }
  const JoinSource& operator[](uint32_t source) const noexcept { return sources_[source]; }
  auto begin() const noexcept { return sources_.begin(); }
  auto end() const noexcept { return sources_.end(); }

  // Whether there is neither a result nor an error, since one that is there has no rows.
  bool end_join() const noexcept;
  // Some of the rows of a kept source take the place of all.
  void keep_only(uint32_t source, ColumnRows rows);
  // The rows of a table, which may be read again.
  void forget(uint32_t table);

  bool is_table(uint32_t source) const noexcept { return plan_.sources[source].table != nullptr; }
  // What the query says of the rows of this source alone.
  std::vector<Expr> find_own_conditions(uint32_t source) const;

  // The keys of rows of the other source, without NULL. Nothing when one of them fails.
  std::optional<std::vector<Value>> work_out_keys(const JoinPlan::Link& link,
                                                  const BatchProducer& from) const;
  // The values that the rows of a kept source want in the column of a table, worked out once. Nothing as well
  // when these are of other types and may equal other keys, or are of little use.
  const std::optional<std::vector<Value>>& keys_of_kept(const JoinPlan::Link& link) const;

  // The type of the column that a link leads to, and whether all of these have it.
  ValueTag type_of(const JoinPlan::Link& link) const;
  bool have_type_of(const JoinPlan::Link& link, std::span<const Value> keys) const;

  // About how many rows of a table satisfy the condition, or have one of these keys. Nothing: no tree tells.
  std::optional<uint64_t> count_rows(uint32_t source, const Expr& where) const;
  std::optional<uint64_t> count_partners(const JoinPlan::Link& link, std::span<const Value> keys) const;

 private:
  void forget_keys_of(uint32_t source);
  bool leave_most_rows(const JoinPlan::Link& link, std::span<const Value> keys) const;

  const QueryContext& queries_;
  const JoinPlan& plan_;
  KeyedReads* const reads_;
  std::vector<JoinSource> sources_;
  mutable std::map<const JoinPlan::Link*, std::optional<std::vector<Value>>> keys_of_kept_;
};

// Whether rows of a table with a known value in the column can be found without reading it.
bool leads_to_rows(const JoinPlan& plan, const JoinPlan::Link& link);
bool leads_to_one_row(const JoinPlan& plan, const JoinPlan::Link& link);

Expr has_one_of(Expr column, std::span<const Value> keys, const CancelFlag* cancel);

// The columns that are read of a source; the others stay NULL. It ends as soon as they take more than so many
// bytes.
ColumnRows keep_rows(const JoinPlan::Source& source, const BatchProducer& produce,
                     size_t most_bytes = SIZE_MAX);

}  // namespace vorlane
