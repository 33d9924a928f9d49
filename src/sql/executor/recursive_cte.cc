#include "sql/executor/recursive_cte.h"

#include <optional>
#include <utility>

#include "base/ascii.h"
#include "base/cancel.h"
#include "sql/executor/query.h"
#include "sql/executor/subquery/outer_references.h"
#include "sql/tree/count_readers.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/key_table.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

constexpr uint64_t kMaxSteps = 10'000;  // the last of them may add no rows

// The steps of a recursive entry, which add their rows to its result. All that it is given outlives it.
class Recursion {
 public:
  Recursion(const QueryContext& queries, const CteDefinition& cte, Relation& result)
      : cte_(cte),
        step_(cte.body.as<CompoundSelect>()->right),
        result_(result),
        last_(std::make_shared<Relation>(result)),
        added_(result.columns.size()),
        queries_(queries),
        query_([this] { return open_step(); }) {
    queries_.ctes.add(ascii_lower(cte.name), last_);
    if (!cte.body.as<CompoundSelect>()->all)
      distinct_.emplace(collations_of(result.columns), queries.cancel());
  }

  void run() {
    if (result_.rows.empty()) return check_without_running();
    if (distinct_)
      result_.rows.hand_to([&](Batch& batch) { return distinct_->pass(batch, [](Batch&) { return true; }); });
    for (uint64_t step = 1; !last_->rows.empty(); ++step) {
      poll_cancel(queries_.cancel());
      run_step();
      if (step == kMaxSteps && !added_.empty())
        throw SqlError(SqlError::RecursiveCteMaxIterations, cte_.name, kMaxSteps);
      result_.rows.append(added_);
      std::swap(last_->rows, added_);
      added_.clear();
    }
  }

 private:
  StreamPtr open_step() const {
    StreamPtr stream = open_body(queries_, step_);
    check_column_count(stream->columns.size());
    if (any_expr(step_,
                 [&](const Expr& expr) { return is_subquery(expr) && count_readers(expr, cte_.name) > 0; }))
      stream->limit_to(Lasts::OneRun);
    return stream;
  }

  void run_step() {
    const BatchSink add = append_to(added_);
    query_.hand_to([&](Batch& batch) { return distinct_ ? distinct_->pass(batch, add) : add(batch); });
  }

  // No step runs, but it must fit all the same.
  void check_without_running() const {
    if (const auto names = find_column_names(queries_, {.body = step_})) check_column_count(names->size());
  }

  void check_column_count(size_t of_step) const {
    if (of_step != result_.columns.size())
      throw SqlError(SqlError::CompoundColumnCountMismatch, result_.columns.size(), of_step);
  }

  const CteDefinition& cte_;
  const SelectBody& step_;
  Relation& result_;
  const std::shared_ptr<Relation> last_;  // what the step before has added
  ColumnRows added_;
  QueryContext queries_;  // the entry's name means last_
  RepeatedQuery query_;
  std::optional<DistinctFilter> distinct_;
};

}  // namespace

void rename_columns(Relation& relation, const CteDefinition& cte) {
  if (cte.column_aliases.empty()) return;
  if (cte.column_aliases.size() != relation.columns.size())
    throw SqlError(SqlError::CteColumnAliasMismatch, cte.name, cte.column_aliases.size(),
                   relation.columns.size());
  rename_first(relation.columns, cte.column_aliases);
}

Relation execute_recursive_cte(const QueryContext& queries, const CteDefinition& cte) {
  const auto* compound = cte.body.as<CompoundSelect>();
  if (compound == nullptr || compound->op != SetOp::Union)
    throw SqlError(SqlError::RecursiveCteNoUnion, cte.name);

  Relation result = run_body(queries, compound->left);
  rename_columns(result, cte);
  Recursion(queries, cte, result).run();
  return result;
}

}  // namespace vorlane
