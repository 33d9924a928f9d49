#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <utility>

#include "sql/executor/select/first_rows.h"
#include "sql/executor/select/join_sources.h"

namespace vorlane {

// Reads the first rows of one source (JoinPlan::FirstRows), where a join under LIMIT may need no others. In a
// feed these are the newest posts:
//
//   SELECT p.text FROM post p JOIN follow f ON f.whom = p.author WHERE f.who = 7 ORDER BY p.day DESC LIMIT 20
//
// The 50 people whom 7 follows are read before them, and `author IN (...)` is one more condition then.
class FirstRowsReader {
 public:
  // `keep` reads a source, and keeps it.
  FirstRowsReader(const SelectStmt& select, JoinSources& sources, std::function<void(uint32_t source)> keep)
      : queries_(sources.queries()),
        select_(select),
        plan_(sources.plan()),
        sources_(sources),
        keep_(std::move(keep)) {}

  // Whether it seems to be less work to join so many of them than all rows. Small sources are read to tell.
  bool saves_work(uint64_t count);

  // Keeps so many of them as all that the source has, if that way leads to them.
  RanOver keep_first_rows(uint64_t count, FirstRowsBy way);

  // Whether the joins give the order of `sorted_keys` to what they make of the rows that are kept: these come
  // in that order and lead the others, or are all equal.
  bool gives_order() const;

 private:
  bool narrow_first_rows(uint64_t count);
  // Reads those that may tell which of so many first rows have partners. False: one of them has failed.
  bool keep_small_sources(uint64_t count);
  bool is_less_work(uint64_t count) const;
  uint64_t partners_of_first_row() const;
  uint64_t first_rows_for(uint64_t count) const;
  RanOver read_first_rows(uint64_t count, FirstRowsBy way);
  RanOver make_first_rows(uint64_t count, FirstRowsBy way);
  RanOver sort_out_first_rows(uint64_t count, FirstRowsBy way);
  void sort_leading_rows();
  bool decides_alone() const;

  const QueryContext& queries_;
  const SelectStmt& select_;
  const JoinPlan& plan_;
  JoinSources& sources_;
  const std::function<void(uint32_t source)> keep_;
  std::optional<Expr> where_;      // of the source, with the keys that small sources have,
  std::optional<TableRead> read_;  // and the way to these rows
};

}  // namespace vorlane
