#include "sql/executor/subquery/subquery_plan.h"

#include <algorithm>
#include <utility>

#include "base/eager.h"
#include "sql/eval/shortcuts.h"
#include "sql/eval/stands_still.h"
#include "sql/executor/query.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/execute_select.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/executor/select/views_with_joins.h"
#include "sql/executor/subquery/grouped_runs.h"
#include "sql/executor/subquery/joined_rows.h"
#include "sql/executor/subquery/kept_answers.h"
#include "sql/executor/subquery/kept_source.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/executor/subquery/run_subquery.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/costs.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/safe_condition.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

constexpr uint64_t kManyRuns = unless_eager(64, 2);
// For less it does not pay to ask whether anything can be kept.
constexpr uint64_t kFewCosts = 16 * kRowsPerQuery;
// Each run plans a view or a derived table of a join anew, since it brings other keys. That counts from the
// first many runs on: those of a page are soon done.
constexpr uint64_t kRowsPerPlan = 4 * kRowsPerQuery;
// From more, a set for an IN takes longer than to find the one that was made of them before.
constexpr size_t kFewRows = unless_eager(64, 2);

// Those that are no tables to the block, nor views of which it joins the tables.
uint64_t count_made_sources(const QueryContext& queries, const SelectStmt& block) {
  const std::optional<SelectStmt> joined = join_tables_of_views(queries, block);
  const SelectStmt& reader = joined ? *joined : block;
  uint64_t count = 0;
  for (size_t source = 0; source <= reader.joins.size(); ++source)
    if (!find_joined_table(queries, reader, from_item(reader, source))) ++count;
  return count;
}

// Whether a condition fails for no row, or else is true for none: where an operand that reads no row fails,
// no row passes a comparison with it.
bool fails_for_all_rows_alike(const Expr& condition, SuppliedRows supplied) {
  const auto* const comparison = condition.as<BinaryExpr>();
  const auto* const between = condition.as<BetweenExpr>();
  const bool compares = comparison != nullptr ? is_comparison(comparison->op) : between && !between->negated;
  const auto may_fail_for_some = [&](const Expr& operand) {
    return !stands_still(operand, supplied) && !find_safe_type(operand, {});
  };
  return is_safe_condition(condition) || (compares && !any_child(condition, may_fail_for_some));
}

// Whether nobody can tell which row of a block that is asked for one is the first: none before it may fail.
bool hides_order(const SelectStmt& block, SuppliedRows supplied) {
  return !block.where_clause ||
         std::ranges::all_of(split_conjuncts(*block.where_clause),
                             [&](const Expr* part) { return fails_for_all_rows_alike(*part, supplied); });
}

// The read that finds a row just when the block has one. Null: there is none.
std::unique_ptr<TableRead> plan_search(const QueryContext& queries, const SelectStmt& block) {
  const TablePtr table = only_filters(block) ? find_only_table(queries, block) : nullptr;
  if (table == nullptr) return nullptr;
  const SuppliedRows supplied = SuppliedRows::of(queries.context);
  WantedRows wanted{.where = block.where_clause ? &*block.where_clause : nullptr,
                    .columns = std::vector<ColumnPosition>(),
                    .order = hides_order(block, supplied) ? RowOrder::Any : RowOrder::OfPath};
  return std::make_unique<TableRead>(*table, std::move(wanted), supplied);
}

// Whether no block of a view may look like one of the statement, and read something else.
bool means_the_same_in_views(const QueryContext& queries) {
  return queries.context.trigger_rows == nullptr && queries.catalog.temp_names().empty();
}

}  // namespace

struct SubqueryPlan::Grouping {
  Grouping(const TableSchema& table, const SelectStmt& block, const StatementContext& context)
      : runs(table, block, context),
        by_key(table, {.where = &*block.where_clause, .columns = find_named_columns(block, table)},
               SuppliedRows::of(context)) {}

  GroupedRuns runs;
  const TableRead by_key;  // where no rows are kept
};

SubqueryPlan::SubqueryPlan(const QueryContext& around, OuterReferences& references, const Expr* node,
                           std::function<StreamPtr()> open)
    : references_(references),
      parameters_(around.context.parameters.begin(), around.context.parameters.end()),
      context_(around.context),
      queries_(around.with_context(context_)),
      node_(node),
      query_(std::move(open)) {
  parameters_.resize(parameters_.size() + references.positions().size());
  context_.parameters = parameters_;
}

SubqueryPlan::SubqueryPlan(const QueryContext& around, Expr& node, OuterReferences& references)
    : SubqueryPlan(around, references, &node, [this] { return open_select(queries_, *block_); }) {
  block_ = &subquery_of(node);
}

SubqueryPlan::SubqueryPlan(const QueryContext& around, const SelectQuery& lateral,
                           OuterReferences& references)
    : SubqueryPlan(around, references, nullptr, [this, &lateral] { return open_query(queries_, lateral); }) {
  if (lateral.ctes.empty()) block_ = lateral.body.as<SelectStmt>();
}

SubqueryPlan::~SubqueryPlan() = default;

void SubqueryPlan::set_values(std::span<const Value> values) {
  references_.run_constants(queries_);
  if (knows_answer_to(values)) return;
  references_.assign(values, parameters_);
  if (block_ == nullptr || values.empty()) return;
  if (++runs_ == 2) costs_.emplace(queries_.txn);
  if (!costs_ || costs_->total() < kFewCosts) return;
  if (queries_.parts == nullptr && means_the_same_in_views(queries_)) {
    parts_.make_only_wanted();
    queries_.parts = &parts_;
  }
  if (!answers_) answers_ = KeptAnswers::plan(queries_, *block_, node_);
  // Where the answers are dear, the runs are first spared their search, if that can be. But each may still
  // plan the views that it joins, and cost more than those before.
  const bool are_dear = *answers_ != nullptr && (*answers_)->are_dear();
  if (are_dear && cost_of_kept_runs_ <= costs_->total() && find_kept_rows()) return;
  // Where one answer is not sure, others may not be either, and each of these runs might read a whole table.
  const uint64_t cost = costs_->total() + cost_of_kept_runs_;
  if (*answers_ != nullptr && ((*answers_)->are_made() || !(*answers_)->prepare(cost))) *answers_ = nullptr;
  reads_kept_rows_ = false;
  if (*answers_ == nullptr || (!knows_answer_to(values) && (are_dear || (*answers_)->are_far())))
    find_kept_rows();
}

bool SubqueryPlan::knows_answer_to(std::span<const Value> values) {
  if (!answers_ || *answers_ == nullptr || !(*answers_)->are_made()) return false;
  references_.assign(values, parameters_);
  answer_ = (*answers_)->find();
  return answer_.has_value();
}

bool SubqueryPlan::knows_short_answer_to(std::span<const Value> values) {
  return knows_answer_to(values) && (answer_->size() <= kFewRows || node_->as<ExistsExpr>());
}

bool SubqueryPlan::find_kept_rows() {
  // For the values of this run it may be another way than for most: nothing equals a NULL. So there is
  // another try whenever the runs have cost an eighth more. Those that read nothing hardly count.
  if (!over_joined_)
    over_joined_ =
        node_ != nullptr ? over_joined_rows(*block_, node_->as<ExistsExpr>() != nullptr) : std::nullopt;
  if (kept_ == nullptr && costs_->total() >= next_try_) {
    next_try_ = costs_->total() + costs_->total() / 8;
    kept_ = KeptSource::plan(queries_, *over_joined_ ? **over_joined_ : *block_, node_, *costs_);
  }
  reads_kept_rows_ = kept_ != nullptr && kept_->find_rows();
  if (!reads_kept_rows_) return false;
  const bool joins = !block_->joins.empty() && !*over_joined_;
  cost_of_kept_runs_ += kept_->count_rows() + (joins ? kRowsPerQuery + work_to_plan() : kRowsPerSearch);
  return true;
}

// Once there are many runs, what one takes to plan the sources of its joins that are no tables.
uint64_t SubqueryPlan::work_to_plan() {
  if (block_ != nullptr && !block_->joins.empty() && runs_ > kManyRuns && !work_to_plan_)
    work_to_plan_ = kRowsPerPlan * count_made_sources(queries_, *block_);
  return work_to_plan_.value_or(0);
}

RunCosts::Run SubqueryPlan::watch_run() {
  RunCosts* const costs = costs_ && !reads_kept_rows_ ? &*costs_ : nullptr;
  const bool joins = block_ != nullptr && !block_->joins.empty();
  const uint64_t beginning =
      work_to_plan() +
      (!joins && block_ != nullptr && block_->from.is_named() ? kRowsPerSearch : kRowsPerQuery);
  queries_.txn.limits.add_work(beginning);
  return {costs, beginning, joins};
}

const std::vector<SourceColumn>& SubqueryPlan::hand_to(const BatchSink& sink) {
  if (answer_) {
    (*answers_)->rows().hand_to(sink, *answer_);
    return (*answers_)->columns();
  }
  if (reads_kept_rows_)
    if (const auto* columns = hand_kept_to(sink)) return *columns;
  const RunCosts::Run run = watch_run();
  return query_.hand_to(sink);
}

// Null: a row fails to which a run that searches need not come, as it finds a MAX at the end of a tree.
const std::vector<SourceColumn>* SubqueryPlan::hand_kept_to(const BatchSink& sink) {
  const std::vector<SourceColumn>* columns = nullptr;
  const BatchProducer kept_rows = [&](const BatchSink& rows) { columns = &kept_->hand_to(rows); };
  reads_kept_rows_ = try_to_hand_on(kept_rows, sink);
  return columns;
}

bool SubqueryPlan::has_row() {
  if (answer_) return !answer_->empty();
  if (!search_) search_ = may_be_kept_part(queries_, *block_) ? nullptr : plan_search(queries_, *block_);
  if (*search_ != nullptr && !reads_kept_rows_) {
    const RunCosts::Run run = watch_run();
    return finds_row(**search_);
  }
  bool has_row = false;
  hand_to([&has_row](Batch&) { return has_row = true; });
  return has_row;
}

bool SubqueryPlan::finds_row(const TableRead& search) {
  const auto key = search.bind_key(context_);
  if (!key) {
    ChosenRead chosen = choose_read(queries_.txn, search, context_, UINT64_MAX);
    // To sort takes longer than one row.
    if (search.order() == RowOrder::Any) chosen.path.keeps_key_order = false;
    return TableScan(queries_.txn, search, std::move(chosen), context_).next();
  }
  bool is_found = false;
  read_named_row(queries_.txn, search, *key, context_, search_condition_,
                 [&is_found](Batch&) { return is_found = true; });
  return is_found;
}

// Rows that are read in vain must not count against a budget.
bool SubqueryPlan::can_group_runs() {
  if (runs_ < kManyRuns || queries_.txn.limits.budget != nullptr) return false;
  if ((kept_ != nullptr && !kept_->is_hashed()) || answer_) return false;
  if (!grouping_) plan_grouping();
  return *grouping_ != nullptr && Shortcuts::column_loops;
}

void SubqueryPlan::plan_grouping() {
  grouping_ = nullptr;
  const TablePtr table = find_only_table(queries_, *block_);
  if (table == nullptr || !block_->where_clause || !keeps_first_row(*block_) || !GroupedRuns::suits(*block_))
    return;
  auto grouping = std::make_unique<Grouping>(*table, *block_, context_);
  if (kept_ != nullptr || grouping->by_key.bind_key(context_)) grouping_ = std::move(grouping);
}

void SubqueryPlan::run_grouped(std::span<const Value> values, const GroupedRuns::Take& take) {
  GroupedRuns& runs = (*grouping_)->runs;
  runs.clear();
  try {
    if (kept_ != nullptr)
      runs.run(add_runs_over_kept_rows(values), take);
    else
      runs.run(add_runs_over_named_rows(values), take);
  } catch (const SqlError&) {
    grouping_ = nullptr;
  }
}

const ColumnRows& SubqueryPlan::add_runs_over_kept_rows(std::span<const Value> values) {
  GroupedRuns& runs = (*grouping_)->runs;
  for (; !values.empty(); values = values.subspan(references_.size())) {
    references_.assign(values, parameters_);
    const uint32_t run = runs.add_run();
    for (const uint32_t row : kept_->find_few_rows()) runs.add_row(run, row);
  }
  return kept_->rows();
}

ColumnRows SubqueryPlan::add_runs_over_named_rows(std::span<const Value> values) {
  auto& [runs, by_key] = **grouping_;
  RowKeys keys;  // by run; no row has an empty one
  for (; !values.empty(); values = values.subspan(references_.size())) {
    references_.assign(values, parameters_);
    runs.add_run();
    keys.push_back(by_key.bind_key(context_).value_or(""));
  }
  NamedRows named = read_named_rows(queries_.txn, by_key, keys, context_);
  for (uint32_t row = 0; row < named.rows.size(); ++row) runs.add_row(named.key_of_row[row], row);
  return std::move(named.rows);
}

}  // namespace vorlane
