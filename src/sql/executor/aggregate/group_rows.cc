#include "sql/executor/aggregate/group_rows.h"

#include <algorithm>
#include <exception>

#include "base/cancel.h"
#include "sql/executor/aggregate/groups.h"
#include "sql/planner/safe_condition.h"
#include "sql/value/refuse.h"

namespace vorlane {

// The steps from the groups to the sink, in the order in which a group can fail: the calls that HAVING reads,
// HAVING, the other calls, the items. Where HAVING reads the items, these and their calls come first. Each
// step fills its columns of one batch.
class GroupRows::Run {
 public:
  Run(const GroupPlan& plan, const RowEvaluator& evaluate)
      : plan_(plan),
        over_having_{evaluate.context, plan.having_scope ? *plan.having_scope : evaluate.scope,
                     evaluate.slots},
        groups_(plan, evaluate),
        items_(plan.items, evaluate),
        first_values_(plan.read_columns.size()),
        results_(plan.calls.size()) {
    if (plan.having)
      having_.emplace(condition_.emplace(with_safe_parts_first(*plan.having, {}, evaluate.context)),
                      over_having_);
  }

  // Gives how many rows there were.
  size_t read(const BatchProducer& produce) {
    size_t count = 0;
    groups_.clear();
    produce([this, &count](Batch& batch) {
      count += batch.rows.size();
      groups_.add(batch);
      return true;
    });
    return count;
  }

  void hand_to(const BatchSink& sink) {
    const std::span<const uint32_t> order = groups_.finish();
    if (plan_.has_wildcard && !order.empty()) refuse("SELECT * with GROUP BY");
    sink_ = &sink;
    bool wants_more = true;
    for (size_t first = 0; first < order.size() && wants_more; first += kBatchSize) {
      poll_cancel(over_having_.cancel());
      numbers_ = order.subspan(first, std::min(kBatchSize, order.size() - first));
      add_first_rows();
      wants_more =
          add_results(0, plan_.calls_for_all, plan_.having_scope ? &Run::filter_items : &Run::filter_groups);
    }
  }

 private:
  // Whether the sink wants more, as all steps from here on say.
  using NextStep = bool (Run::*)();

  void add_first_rows() {
    batch_.select_all(numbers_.size());
    batch_.columns.assign(plan_.width(), Column());
    for (size_t i = 0; i < first_values_.size(); ++i) {
      first_values_[i].gather(groups_.first_values(i), numbers_);
      batch_.columns[plan_.read_columns[i]] = first_values_[i].view();
    }
  }

  // Of these calls. The groups before one that fails go on to the next step first.
  bool add_results(size_t begin, size_t end, NextStep next) {
    std::exception_ptr failure;
    for (size_t call = begin; call < end; ++call) {
      ColumnBuffer& results = results_[call];
      if (!groups_.call(call).gather_results(numbers_, results))
        if (auto earlier = ask_one_by_one(groups_.call(call), results)) failure = std::move(earlier);
      batch_.columns[plan_.source_width + call] = results.view();
    }
    const bool wants_more = batch_.rows.empty() || (this->*next)();
    if (wants_more && failure) std::rethrow_exception(failure);
    return wants_more;
  }

  // Gives the failure of the first group that has one, and takes the groups from there on out of the batch.
  std::exception_ptr ask_one_by_one(const RunningCall& call, ColumnBuffer& results) {
    std::exception_ptr failure;
    results.clear();
    for (size_t i = 0; i < batch_.rows.size(); ++i) {
      const uint16_t place = batch_.rows[i];
      if (results.size() < place) results.append_nulls(place - results.size());
      try {
        results.push_back(call.result(numbers_[place]));
      } catch (const SqlError&) {
        failure = std::current_exception();
        batch_.rows.resize(i);
      }
    }
    results.append_nulls(batch_.size - results.size());
    return failure;
  }

  bool filter_groups() { return having_ ? filter(batch_, &Run::hand_on_items) : hand_on_items(); }
  bool filter_items() {
    return add_items([this](Batch& items) { return filter(items, &Run::hand_on); });
  }
  bool hand_on_items() {
    return add_items([this](Batch&) { return hand_on(); });
  }

  // `read` has the places of the batch, and what HAVING reads.
  bool filter(Batch& read, NextStep next) {
    return having_->pass(read, [this, next](Batch& passed) {
      batch_.rows = passed.rows;
      return add_results(plan_.calls_for_all, plan_.calls.size(), next);
    });
  }

  template <class Next>
  bool add_items(Next next) {
    if (plan_.items.empty()) return next(batch_);
    return items_.pass(batch_, [this, &next](Batch& items) {
      std::ranges::copy_backward(items.columns, batch_.columns.end());
      batch_.rows.resize(items.rows.size());
      return next(items);
    });
  }

  bool hand_on() { return (*sink_)(batch_); }

  const GroupPlan& plan_;
  const RowEvaluator over_having_;
  Groups groups_;
  Projection items_;
  std::optional<Expr> condition_;
  std::optional<BatchFilter> having_;  // by that
  const BatchSink* sink_ = nullptr;

  Batch batch_;
  std::span<const uint32_t> numbers_;  // of the groups at its places
  std::vector<ColumnBuffer> first_values_, results_;
};

GroupRows::GroupRows(const GroupPlan& plan, const RowEvaluator& evaluate)
    : plan_(plan), evaluate_(evaluate) {}

GroupRows::~GroupRows() = default;

void GroupRows::run(const BatchProducer& produce, const BatchSink& sink) {
  std::unique_ptr<Run> run = spare_ != nullptr ? std::move(spare_) : std::make_unique<Run>(plan_, evaluate_);
  const size_t rows = run->read(produce);
  has_rows_ = rows > 0;
  run->hand_to(sink);
  if (rows <= kBatchSize) spare_ = std::move(run);
}

}  // namespace vorlane
