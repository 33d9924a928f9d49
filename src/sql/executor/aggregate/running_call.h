#pragma once

#include <exception>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "sql/executor/aggregate/accumulators.h"
#include "sql/executor/select/projection.h"
#include "sql/value/key_table.h"

namespace vorlane {

// One aggregate call over all groups of a query, kept up to date while the rows come: FILTER, the arguments,
// DISTINCT and the function. A row that fails spoils its group and no other, for nobody may ask for that
// group.
class RunningCall {
 public:
  struct Failure {
    uint16_t place;
    std::exception_ptr error;
  };

  enum class GroupCount : uint8_t { One, Any };

  // The call is bound. It refers to the call and to the evaluator.
  RunningCall(const Expr& call, GroupCount count, const RowEvaluator& evaluate);

  // Groups are numbered from 0. Their count only grows, until all are cleared.
  void resize(size_t groups);
  void clear();

  // `group_at` has the group of each place. Gives the first row that has failed.
  std::optional<Failure> add(const Batch& batch, const uint32_t* group_at);

  // Fails as the first row of the group did that failed.
  Value result(uint32_t group) const;
  // Those of many groups. False where they must be asked for one by one.
  bool gather_results(std::span<const uint32_t> groups, ColumnBuffer& results) const {
    return accumulators_ && errors_.empty() && accumulators_->gather_results(groups, results);
  }

 private:
  template <class Use>
  void project(Projection& projection, const Batch& batch, Use use);
  void add_filtered(const Batch& batch, const Batch& condition);
  void add_rows(const Batch& batch);
  void drop_repeats(Batch& arguments);
  void accumulate(const Batch& arguments);
  void note_failure(uint16_t place);
  bool has_failed(uint32_t group) const { return !errors_.empty() && errors_.contains(group); }

  const CancelFlag* cancel_;
  std::unique_ptr<Accumulators> accumulators_;  // null: the call is refused
  std::exception_ptr refusal_;
  std::optional<Projection> filter_, arguments_;
  std::optional<KeyTable> seen_;  // for DISTINCT: values, with their groups where there are several
  std::unordered_map<uint32_t, std::exception_ptr> errors_;  // by group

  // Of the batch that is being added.
  const uint32_t* group_at_ = nullptr;
  std::optional<Failure> first_failure_;
  Batch filtered_, pairs_;
  std::vector<int64_t> group_column_;
};

}  // namespace vorlane
