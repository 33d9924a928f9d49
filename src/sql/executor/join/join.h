#pragma once

#include <optional>
#include <vector>

#include "sql/executor/join/join_ends.h"
#include "sql/executor/join/join_index.h"
#include "sql/executor/join/join_ranges.h"
#include "sql/executor/join/row_pairs.h"
#include "sql/planner/join_keys.h"

namespace vorlane {

// One step of a join: the left rows stream through it, and those of its source are kept. The joined rows come
// in the order of the left side, for each of its rows in the order of the right side; right rows without a
// partner, where the type keeps them, come last. It refers to all that it is given, and fails as a
// BatchProducer does.
class Join {
 public:
  Join(const ColumnRows& right, const JoinStep& step, const RowEvaluator& evaluate, WorkLimits& limits,
       const BatchSink& sink)
      : right_(right), step_(step), evaluate_(evaluate), pairs_(step, right, evaluate, limits, sink) {}

  void run(const BatchProducer& left);

 private:
  bool pass(Batch& left);
  void index_by(JoinKeys keys);
  bool pair_with_all(const Batch& left);
  bool pair_by_keys(const Batch& left, const Batch& keys);
  std::span<const uint32_t> narrow(uint16_t place, std::span<const uint32_t> partners);

  const ColumnRows& right_;
  const JoinStep& step_;
  const RowEvaluator& evaluate_;
  RowPairs pairs_;
  std::optional<JoinKeys> keys_;              // nothing before the first left row
  std::optional<BatchProjection> left_keys_;  // nothing: there is no look-up
  std::optional<JoinIndexes> index_;          // the same
  std::vector<uint32_t> all_rows_;            // without it
  std::optional<JoinRanges> ranges_;          // nothing: the conditions tell none
  std::optional<JoinEnds> ends_;              // the same
};

}  // namespace vorlane
