#include "sql/executor/select/block_streams.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>

#include "base/ascii.h"
#include "sql/executor/join/kept_sides.h"
#include "sql/executor/kept/run_costs.h"
#include "sql/executor/kept_parts.h"
#include "sql/executor/scan/choose_read.h"
#include "sql/executor/select/first_rows.h"
#include "sql/executor/select/join_reader.h"
#include "sql/executor/select/joined_subquery.h"
#include "sql/executor/select/open_block.h"
#include "sql/executor/select/page_by_keys.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/executor/select/planned_join.h"
#include "sql/executor/select/row_window.h"
#include "sql/executor/select/select_from_table.h"
#include "sql/executor/select/select_plan.h"
#include "sql/executor/subquery/member_search.h"
#include "sql/executor/subquery/run_subquery.h"
#include "sql/planner/costs.h"
#include "sql/planner/indexed_search.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/table_select.h"
#include "sql/planner/wanted_rows.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

SelectPlan find_plan(const QueryContext& queries, const SelectStmt& select) {
  return queries.plans != nullptr ? queries.plans->find(select) : SelectPlan();
}

void keep_plan(const QueryContext& queries, const SelectStmt& select, SelectPlan plan) {
  if (queries.plans != nullptr) queries.plans->keep(select, std::move(plan));
}

SelectPlan plan_with_slots(const QueryContext& queries, std::shared_ptr<const PreparedSelect> prepared,
                           const TableSchema& table, RowOrder order) {
  const SlotReads reads{prepared->plain_condition ? &*prepared->plain_condition : nullptr,
                        prepared->slot_columns()};
  auto plan = std::make_shared<const TableSelect>(table, prepared->select, SuppliedRows::of(queries.context),
                                                  order, &reads);
  return {std::move(plan), std::move(prepared)};
}

// The order that the rows must keep when conditions are added. Nothing: they lie as an index does, and
// another index would change that.
std::optional<RowOrder> find_lasting_order(const TableSelect& plan, const StatementContext& context) {
  if (plan.row_order != RowOrder::OfPath) return plan.row_order;
  const TableSchema& table = plan.read.table();
  if (!follows_key_order(plan_table_access(table, plan.condition, context), table)) return std::nullopt;
  return RowOrder::OfKey;
}

// The searches alone. Any other condition might lead to another index, and the rows would come in its order.
WantedOutput searches_of(const WantedOutput& wanted) {
  WantedOutput searches{.most_entries = wanted.most_entries};
  std::ranges::copy_if(wanted.conditions, std::back_inserter(searches.conditions), is_search);
  return searches;
}

// A block over one table.
class TableBlock final : public RowStream {
 public:
  TableBlock(const QueryContext& queries, SelectPlan plan) : queries_(queries), plan_(std::move(plan)) {
    columns = open_block();
  }

  void hand_to(const BatchSink& sink) override {
    if (plan_.prepared != nullptr && !plan_.prepared->searched.empty() && block_->window().limit > 0) {
      if (select_from_searched_rows(sink)) return;
      auto with_sets = plan_.prepared->with_sets(queries_);
      block_.reset();
      plan_ = plan_with_slots(queries_, std::move(with_sets), table(), plan_.table->row_order);
      open_block();
    }
    select_from_table(queries_.txn, *plan_.table, *block_, sink);
  }

  bool narrow(const WantedOutput& wanted) override {
    if (wanted.is_all()) return false;
    const std::optional<RowOrder> order = find_lasting_order(*plan_.table, queries_.context);
    const std::vector<KnownColumn> known = known_columns(table());
    auto narrower = narrow_block(plan_.table->select, order ? wanted : searches_of(wanted),
                                 source_columns(table()), table_scope(table()), &known, queries_.context);
    if (!narrower) return false;
    SelectPlan plan = plan_for(*std::move(narrower), order.value_or(RowOrder::OfPath));
    if (wanted.most_entries && estimate_entries(*plan.table) > *wanted.most_entries) return false;
    // For other values its rows may come as an index lies.
    if (plan_.table->condition != nullptr && any_expr(*plan_.table->condition, is_outer_value))
      limit_to(Lasts::OneRun);
    block_.reset();
    plan_ = std::move(plan);
    open_block();
    return true;
  }

  std::vector<KnownColumn> known_output() const override {
    return find_known_output(plan_.table->select, table_scope(table()), known_columns(table()),
                             SuppliedRows::of(queries_.context));
  }

  uint64_t count_entries() const override { return queries_.txn.open_tree(table().name).entries; }

 private:
  const TableSchema& table() const noexcept { return plan_.table->read.table(); }

  // False where sets are better for so many rows, or one fails that LIMIT may not reach.
  bool select_from_searched_rows(const BatchSink& sink) {
    bool has_begun = false;
    const BatchSink watched = [&](Batch& batch) {
      has_begun = true;
      return sink(batch);
    };
    try {
      const uint64_t most_rows = count_cheap_rows(plan_.prepared->searched);
      return select_from_few_rows(queries_.txn, *plan_.table, *block_, most_rows, watched);
    } catch (const SqlError&) {
      if (has_begun) throw;
      return false;
    }
  }

  const std::vector<SourceColumn>& open_block() {
    const ColumnScope& scope = table_scope(table());
    if (plan_.prepared == nullptr)
      return block_.emplace(plan_.table->block, RowEvaluator{queries_.context, scope}).output();
    limit_to(plan_.prepared->lasts);
    return block_.emplace(queries_, plan_.prepared, source_columns(table()), scope).output();
  }

  SelectPlan plan_for(SelectStmt narrower, RowOrder order) {
    if (plan_.prepared != nullptr)
      return plan_with_slots(queries_, plan_.prepared->with_block(std::move(narrower)), table(), order);
    const auto kept = std::make_shared<const SelectStmt>(std::move(narrower));
    keep_alive(kept, Lasts::Always);
    return {std::make_shared<const TableSelect>(table(), *kept, SuppliedRows::of(queries_.context), order)};
  }

  uint64_t estimate_entries(const TableSelect& plan) const {
    const uint64_t limit = plan.limited_by
                               ? RowWindow(plan.select.offset, plan.select.limit, queries_.context).end()
                               : UINT64_MAX;
    return estimate_read(queries_.txn, plan.read, queries_.context, limit);
  }

  bool reopen_sources() override { return true; }

  const QueryContext& queries_;
  SelectPlan plan_;
  std::optional<OpenBlock> block_;
};

StreamPtr open_with_subqueries(const QueryContext& queries, const SelectStmt& select,
                               const TableSchema& table, RowOrder order) {
  auto prepared = std::make_shared<const PreparedSelect>(queries, select, table_scope(table), &table);
  if (prepared->slots.empty()) {
    StreamPtr stream = select_over_table(queries, prepared->select, table, order);
    const Lasts lasts = prepared->lasts;
    stream->keep_alive(std::move(prepared), lasts);
    return stream;
  }
  // Only running them tells the columns of WITH entries.
  const bool serves_other_runs = prepared->lasts == Lasts::Always && queries.ctes.empty();
  SelectPlan plan = plan_with_slots(queries, std::move(prepared), table, order);
  if (serves_other_runs) keep_plan(queries, select, plan);
  return std::make_unique<TableBlock>(queries, std::move(plan));
}

// A block over joins. These are opened for each run, with the plan of the last one if that serves.
class JoinBlock final : public RowStream {
 public:
  // `searched` stands in its WHERE. `plan` may be null.
  JoinBlock(const QueryContext& queries, const SelectStmt& select, std::vector<SearchedIn> searched = {},
            std::shared_ptr<const JoinPlan> plan = nullptr)
      : queries_(queries),
        select_(&select),
        searched_(std::move(searched)),
        plan_(find_plan(queries, select).join),
        join_(std::in_place, queries, select, plan_ != nullptr ? plan_->join : std::move(plan)) {
    columns = open_block();
  }

  void hand_to(const BatchSink& sink) override {
    const auto run_over_first = [this](uint64_t count, const BatchSink& result) {
      auto ran_over = RanOver::None;
      if (count > count_cheap_rows(searched_)) return ran_over;
      block_->run(
          [&](const BatchSink& rows) { ran_over = join_->run_over_first_rows(count, rows, &*sides_); },
          result);
      return ran_over;
    };
    if (shows_few_of(block_->window().end()) && find_page()) return hand_page_to(sink, &JoinBlock::hand_to);
    if (const auto& first = join_plan_->first_rows)
      if (select_from_first_rows(*block_, first->leading, run_over_first, sink)) return;
    if (!searched_.empty()) make_sets();
    if (find_page() && shows_few_of(estimate_entries(queries_, *join_plan_, UINT64_MAX)))
      return hand_page_to(sink, &JoinBlock::hand_all_to);
    hand_all_to(sink);
  }

  bool narrow(const WantedOutput& wanted) override {
    const std::vector<SourceColumn> source = join_->columns();
    const std::vector<KnownColumn> known = join_->known_columns();
    auto narrower = narrow_block(*select_, wanted, source, scope_of(source), &known, queries_.context);
    if (!narrower) return false;
    const auto kept = std::make_shared<const SelectStmt>(*std::move(narrower));
    if (!join_->narrow(*kept, wanted)) return false;
    keep_alive(kept, Lasts::Always);
    select_ = &*kept;
    block_.reset();
    plan_ = nullptr;
    open_block();
    return true;
  }

  std::vector<KnownColumn> known_output() const override {
    return find_known_output(*select_, scope_of(join_->columns()), join_->known_columns(),
                             SuppliedRows::of(queries_.context));
  }

  uint64_t count_entries() const override { return join_->count_entries(); }

 private:
  void hand_all_to(const BatchSink& sink) {
    block_->run([this](const BatchSink& rows) { join_->run(rows, &*sides_, filter_ ? &*filter_ : nullptr); },
                sink);
  }

  void make_sets() {
    const auto with_sets = std::make_shared<SelectStmt>(*select_);
    replace_by_sets(queries_, std::exchange(searched_, {}), *with_sets->where_clause);
    keep_alive(with_sets, Lasts::OneStatement);
    select_ = &*with_sets;
    block_.reset();
    plan_ = nullptr;
    join_.emplace(queries_, *select_);
    open_block();
  }

  // Whether so many rows are worth another query, which leaves out what is read only of those that are shown.
  bool shows_few_of(uint64_t rows) const {
    return rows > kRowsPerQuery && rows / kRowsPerLookup > block_->window().limit;
  }

  bool find_page() {
    if (!page_) page_.emplace(PageByKeys::find(queries_, *select_, *join_plan_));
    return page_->has_value();
  }

  // By a block over the keys of its rows, which runs in that way.
  void hand_page_to(const BatchSink& sink, void (JoinBlock::*run)(const BatchSink&)) const {
    const PageByKeys& page = **page_;
    JoinBlock block(queries_, page.keys());
    ColumnRows keys(block.columns.size());
    (block.*run)(append_to(keys));
    const SelectStmt shown{.columns = select_->columns};
    SelectBlock(shown, join_plan_->columns, join_plan_->scope, queries_.context)
        .run([&](const BatchSink& rows) { page.hand_to(keys, rows); }, sink);
  }

  const std::vector<SourceColumn>& open_block() {
    filter_.reset();
    page_.reset();
    join_plan_ = join_->plan();
    limit_to(join_plan_->lasts);
    sides_.emplace(queries_, *select_, join_plan_, has_kept_plan() ? queries_.parts : nullptr);
    return contains_subquery(*select_) ? prepare_subqueries() : bind_block();
  }

  bool has_kept_plan() const noexcept { return plan_ != nullptr && plan_->join == join_plan_; }

  const std::vector<SourceColumn>& bind_block() {
    if (!has_kept_plan()) {
      plan_ = std::make_shared<const JoinSelect>(*select_, join_plan_, SuppliedRows::of(queries_.context));
      if (join_plan_->lasts == Lasts::Always) keep_plan(queries_, *select_, {.join = plan_});
    }
    return block_.emplace(plan_->block, RowEvaluator{queries_.context, join_plan_->scope}).output();
  }

  const std::vector<SourceColumn>& prepare_subqueries() {
    const auto prepared = std::make_shared<const PreparedSelect>(queries_, behind_join(*select_, *join_plan_),
                                                                 join_plan_->scope);
    limit_to(prepared->lasts);
    const auto source = find_filtered_source(*prepared, *join_plan_, SuppliedRows::of(queries_.context));
    if (source && queries_.txn.limits.budget == nullptr)
      filter_ = {*source, [this](Batch& batch) { leave_out_rows(batch); }};
    return block_.emplace(queries_, prepared, join_plan_->columns, join_plan_->scope).output();
  }

  // The batch has the columns of the source. The block knows these only by their places behind the joins.
  void leave_out_rows(Batch& batch) {
    const uint32_t first = join_plan_->sources[filter_->source].first_column;
    Batch joined{.size = batch.size, .columns = {}, .rows = batch.rows};
    for (const uint32_t column : join_plan_->output)
      joined.columns.push_back(column - first < batch.columns.size() ? batch.columns[column - first]
                                                                     : Column());
    block_->leave_out_early(joined);
    batch.rows = std::move(joined.rows);
  }

  bool reopen_sources() override {
    return join_.emplace(queries_, *select_, join_plan_).plan() == join_plan_;
  }

  const QueryContext& queries_;
  const SelectStmt* select_;
  std::vector<SearchedIn> searched_;
  std::shared_ptr<const JoinSelect> plan_;  // null with subqueries
  std::optional<PlannedJoin> join_;
  std::shared_ptr<const JoinPlan> join_plan_;
  std::optional<KeptSides> sides_;
  std::optional<OpenBlock> block_;
  std::optional<SourceFilter> filter_;             // of rows that are to be joined
  std::optional<std::optional<PageByKeys>> page_;  // nothing: nobody has asked
};

// A block with a subquery among the sources that it joins. That may fail for a row to which the block as it
// is written does not come. So where anything fails, that one tells.
class JoinedSubqueryBlock final : public RowStream {
 public:
  JoinedSubqueryBlock(const QueryContext& queries, const SelectStmt& written, const SelectStmt& joined)
      : queries_(queries), written_(written), joined_(queries, joined) {
    columns = joined_.columns;
  }

  void hand_to(const BatchSink& sink) override {
    bool has_begun = false;
    try {
      return joined_.hand_to([&](Batch& batch) {
        has_begun = true;
        return sink(batch);
      });
    } catch (const SqlError&) {
      if (has_begun) throw;  // the subquery has run for all by then
    }
    JoinBlock(queries_, written_).hand_to(sink);
  }

  bool narrow(const WantedOutput& wanted) override { return joined_.narrow(wanted); }
  std::vector<KnownColumn> known_output() const override { return joined_.known_output(); }
  uint64_t count_entries() const override { return joined_.count_entries(); }

 private:
  bool reopen_sources() override { return joined_.reopen(); }

  const QueryContext& queries_;
  const SelectStmt& written_;
  JoinBlock joined_;
};

class StreamBlock final : public RowStream {
 public:
  StreamBlock(const QueryContext& queries, const SelectStmt& select, StreamPtr source)
      : queries_(queries),
        select_(select),
        source_(std::move(source)),
        known_(source_->known_output()),
        scope_(scope_of_only(source_->columns, ascii_lower(select.from.qualifier()))) {
    if (!contains_subquery(select)) {
      const RowEvaluator evaluate{queries_.context, scope_};
      columns = block_.emplace(select, source_->columns, evaluate, known_).output();
    } else {
      const auto prepared = std::make_shared<const PreparedSelect>(queries, select, scope_);
      whole_ = prepared->with_whole_where();
      columns = block_.emplace(queries, prepared, source_->columns, scope_, known_).output();
      limit_to(prepared->lasts);
    }
    // The source hears the present values of OLD and NEW.
    const auto is_supplied = [&](const Expr& expr) { return SuppliedRows::of(queries_.context).have(expr); };
    if (queries_.context.trigger_rows != nullptr && any_expr(select, is_supplied)) limit_to(Lasts::OneRun);
  }

  void hand_to(const BatchSink& sink) override {
    check_stack();
    if (!has_told_source_) {
      ++runs_;
      WantedOutput wanted = find_wanted_output(block(), scope_, queries_.context, known_);
      if (hand_first_to(sink, wanted)) return;
      source_->narrow(wanted);
      has_told_source_ = true;
    }
    run_over([this](const BatchSink& rows) { source_->hand_to(rows); }, sink);
  }

  // This block still filters, sorts and cuts as written; only its source hears the wish.
  bool narrow(const WantedOutput& wanted) override {
    check_stack();
    const auto narrower = narrow_block(block(), wanted, source_->columns, scope_, nullptr, queries_.context);
    if (!narrower) return false;
    WantedOutput of_source = find_wanted_output(*narrower, scope_, queries_.context, known_);
    of_source.most_entries = wanted.most_entries;
    return has_told_source_ = source_->narrow(of_source);
  }

  std::vector<KnownColumn> known_output() const override {
    return find_known_output(select_, scope_, known_, SuppliedRows::of(queries_.context));
  }

  uint64_t count_entries() const override { return source_->count_entries(); }

 private:
  bool reopen_sources() override { return source_->reopen(); }

  const SelectStmt& block() const noexcept { return whole_ ? *whole_ : select_; }

  void run_over(const BatchProducer& source, const BatchSink& sink) {
    const BatchProducer produce = [&source](const BatchSink& rows) {
      // The way of a batch up through nested blocks takes as much stack again as the way down.
      source([&rows](Batch& batch) {
        check_stack();
        return rows(batch);
      });
    };
    block_->run(produce, sink);
  }

  // Only this block makes its groups, and tests a part of its WHERE. So the source does not know how many
  // rows are enough.
  bool hand_first_to(const BatchSink& sink, WantedOutput wanted) {
    const auto leading = find_leading();
    const bool drops_rows = select_.limit && block().where_clause && keeps_rows_apart(select_);
    // A subquery that runs many times is better off with rows that are kept for all its runs.
    if (!(leading || drops_rows) || (runs_ > kFewRuns && any_expr(select_, is_outer_value)) ||
        ((leading || !select_.order_by.empty()) && !tells_all(wanted)))
      return false;
    auto order_by = leading ? std::optional(std::vector{leading->as_order()})
                            : find_wanted_order(block(), scope_, SuppliedRows::of(queries_.context));
    if (!order_by) return false;
    wanted.order_by = *std::move(order_by);
    const auto run_over_first = [&](uint64_t count, const BatchSink& result) {
      auto first = take_first_rows(queries_, select_.from, wanted, count);
      if (!first) return RanOver::None;
      const RanOver ran_over = keep_telling_rows(first->rows, leading, count, queries_.cancel());
      run_over(batches_of(first->rows), result);
      return ran_over;
    };
    return select_from_first_rows(*block_, leading, run_over_first, sink);
  }

  std::optional<LeadingColumn> find_leading() const {
    if (keeps_rows_apart(select_)) return std::nullopt;
    const BlockOverSource over{block(), source_->columns, scope_, known_, SuppliedRows::of(queries_.context)};
    return find_leading_column(over);
  }

  // Whether the source has been told all of WHERE but its subqueries, which cannot fail then. With ORDER BY,
  // a row that fails must be met, even if it is not among the first ones.
  bool tells_all(const WantedOutput& wanted) const {
    if (!block().where_clause) return true;
    if (std::ranges::any_of(wanted.conditions, has_search)) return false;
    const auto is_plain = [](const Expr* part) { return !reads_slot(*part) && !part->as<LiteralExpr>(); };
    const std::vector<const Expr*> parts = split_conjuncts(*block().where_clause);
    return std::ranges::count_if(parts, is_plain) == std::ssize(wanted.conditions);
  }

  const QueryContext& queries_;
  const SelectStmt& select_;
  const StreamPtr source_;
  const std::vector<KnownColumn> known_;  // of its columns
  const ColumnScope scope_;
  std::optional<OpenBlock> block_;
  std::optional<SelectStmt> whole_;  // the block with what its subqueries have given, if it has any
  bool has_told_source_ = false;     // what this block wants of its rows
  uint64_t runs_ = 0;                // before it told the source
};

// Where keys lead to few rows of the joins, an IN over many rows of a table need not make a set of them.
// Gives those to which more rows may come.
std::vector<SearchedIn> search_members(const QueryContext& queries, SelectStmt& block) {
  if (!block.where_clause) return {};
  const auto is_member_test = [](const Expr* part) { return as_member_test(*part).has_value(); };
  const std::vector<const Expr*> parts = split_conjuncts(*block.where_clause);
  std::vector<Expr> plain, searched;
  for (const Expr* part : parts)
    if (!expr_has_subquery(*part)) plain.push_back(*part);
  if ((plain.empty() && !block.limit) || std::ranges::none_of(parts, is_member_test)) return {};
  // What may fail is tested behind a set, but before a search, or beside it.
  const auto may_fail = [&](const Expr* part) {
    return expr_has_subquery(*part) && !asks_for_members(queries, *part);
  };
  if (std::ranges::any_of(parts, may_fail)) return {};
  // To open anything but a table may take long.
  for (size_t source = 0; source <= block.joins.size(); ++source)
    if (!find_joined_table(queries, block, from_item(block, source))) return {};
  SelectStmt rows = block;
  rows.where_clause = plain.empty() ? std::nullopt : std::optional(conjoin(std::move(plain)));
  const PlannedJoin join(queries, rows);
  const auto is_safe = [](const JoinPlan::Source& source) {
    return std::ranges::all_of(source.on, &JoinCondition::is_safe);
  };
  if (join.plan()->where_may_fail || !std::ranges::all_of(join.plan()->sources, is_safe)) return {};
  const uint64_t limit = RowWindow(block.offset, block.limit, queries.context).end();
  const uint64_t count = estimate_entries(queries, *join.plan(), UINT64_MAX),
                 wanted = estimate_entries(queries, *join.plan(), limit);
  std::vector<SearchedIn> for_few;
  for (const Expr* part : parts) {
    const auto in = find_member_search(queries, *part, join.columns(), count, wanted);
    searched.push_back(in ? in->search : *part);
    if (in && in->most_rows < UINT64_MAX && !any_expr(*part, is_outer_value)) for_few.push_back(*in);
  }
  block.where_clause = conjoin(std::move(searched));
  return for_few;
}

// Null where it would be another block, or cannot be opened: the one that is written may have no rows to fail
// for.
StreamPtr open_joined_subquery(const QueryContext& queries, const SelectStmt& select,
                               std::shared_ptr<const JoinPlan>& plan) {
  auto joined = join_subquery(queries, select, plan);
  if (!joined) return nullptr;
  const auto kept = std::make_shared<const SelectStmt>(*std::move(joined));
  try {
    auto stream = std::make_unique<JoinedSubqueryBlock>(queries, select, *kept);
    stream->keep_alive(kept, Lasts::Always);
    return stream;
  } catch (const SqlError&) {
    return nullptr;
  }
}

}  // namespace

StreamPtr select_over_table(const QueryContext& queries, const SelectStmt& select, const TableSchema& table,
                            RowOrder order) {
  SelectPlan plan = find_plan(queries, select);
  if (plan.table == nullptr) {
    if (contains_subquery(select)) return open_with_subqueries(queries, select, table, order);
    plan.table = std::make_shared<const TableSelect>(table, select, SuppliedRows::of(queries.context), order);
    keep_plan(queries, select, plan);
  }
  return std::make_unique<TableBlock>(queries, std::move(plan));
}

StreamPtr select_over_joins(const QueryContext& queries, const SelectStmt& select) {
  if (!any_child(select, expr_has_subquery)) return std::make_unique<JoinBlock>(queries, select);
  const auto with_results = std::make_shared<SelectStmt>(select);
  std::vector<SearchedIn> searched = search_members(queries, *with_results);
  const Lasts lasts = run_constant_subqueries(queries, *with_results);
  StreamPtr stream;
  std::shared_ptr<const JoinPlan> plan;
  if (searched.empty() && queries.txn.limits.budget == nullptr)
    stream = open_joined_subquery(queries, *with_results, plan);
  if (stream == nullptr)
    stream = std::make_unique<JoinBlock>(queries, *with_results, std::move(searched), std::move(plan));
  stream->keep_alive(with_results, lasts);
  return stream;
}

StreamPtr select_over_stream(const QueryContext& queries, const SelectStmt& select, StreamPtr source) {
  return std::make_unique<StreamBlock>(queries, select, std::move(source));
}

}  // namespace vorlane
