#include "sql/executor/select/block_streams.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>

#include "base/ascii.h"
#include "base/eager.h"
#include "sql/executor/kept/run_costs.h"
#include "sql/executor/kept_parts.h"
#include "sql/executor/scan/choose_read.h"
#include "sql/executor/select/first_rows.h"
#include "sql/executor/select/made_source.h"
#include "sql/executor/select/open_block.h"
#include "sql/executor/select/row_window.h"
#include "sql/executor/select/select_from_table.h"
#include "sql/executor/select/select_plan.h"
#include "sql/executor/subquery/member_search.h"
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
#include "txn/turn.h"

namespace vorlane {
namespace {

SelectPlan plan_with_slots(const QueryContext& queries, std::shared_ptr<const PreparedSelect> prepared,
                           const TableSchema& table, RowOrder order) {
  const SlotReads reads{prepared->plain_condition ? &*prepared->plain_condition : nullptr,
                        slot_columns(prepared->slots)};
  auto plan = std::make_shared<const TableSelect>(table, prepared->select, SuppliedRows::of(queries.context),
                                                  order, &reads);
  return {std::move(plan), std::move(prepared)};
}

// The order that the rows must keep when conditions are added. Nothing: they lie as an index does, and
// another index would change that.
std::optional<RowOrder> find_lasting_order(const TableSelect& plan, const StatementContext& context) {
  if (plan.row_order != RowOrder::OfPath) return plan.row_order;
  const TableSchema& table = plan.read.table();
  const auto is_sorted = [&](ColumnPosition key) {
    return sorts_by(plan.select, table, key, SuppliedRows::of(context));
  };
  const bool hides_order = keeps_rows_apart(plan.select) && std::ranges::all_of(table.primary_key, is_sorted);
  if (!hides_order && !follows_key_order(plan_table_access(table, plan.condition, context), table))
    return std::nullopt;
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
    const auto plan_narrower = [&](const WantedOutput& output) -> std::optional<SelectPlan> {
      auto narrower = narrow_block(plan_.table->select, output, source_columns(table()), table_scope(table()),
                                   &known, queries_.context);
      if (!narrower) return std::nullopt;
      return plan_for(*std::move(narrower), order.value_or(RowOrder::OfPath));
    };
    std::optional<SelectPlan> narrower = plan_narrower(wanted);
    // A single row has any order.
    if (!order && narrower && !narrower->table->read.bind_key(queries_.context))
      narrower = plan_narrower(searches_of(wanted));
    if (!narrower) return false;
    SelectPlan plan = *std::move(narrower);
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

  // False where sets are better for so many rows, or for what it takes to find them, or where one fails that
  // LIMIT may not reach.
  bool select_from_searched_rows(const BatchSink& sink) {
    const uint64_t most_rows = count_cheap_rows(plan_.prepared->searched);
    Turn turn(queries_.txn, most_rows < UINT64_MAX ? kRowsPerSearch * most_rows : UINT64_MAX);
    const BatchSink hand_on = hand_on_from(turn, sink);
    bool are_enough = false;
    const BatchProducer few_rows = [&](const BatchSink& rows) {
      are_enough = select_from_few_rows(queries_.txn, *plan_.table, *block_, most_rows, rows);
    };
    return turn.take([&] { are_enough = try_to_hand_on(few_rows, hand_on) && are_enough; }) && are_enough;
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
      auto ran_over = RanOver::AllRows;  // as where WHERE is true for none, and the block asks for no rows
      const BatchProducer first_rows = [&](const BatchSink& rows) {
        auto first = take_first_rows(queries_, select_, 0, wanted, count);
        ran_over = first ? keep_telling_rows(first->rows, leading, count, queries_.cancel()) : RanOver::None;
        if (first) first->rows.hand_to(rows);
      };
      run_over(first_rows, result);
      return ran_over;
    };
    // Hardly any of them may pass.
    Turn turn(queries_.txn, most_work_for_first());
    const BatchSink hand_on = hand_on_from(turn, sink);
    bool is_done = false;
    return turn.take([&] { is_done = select_from_first_rows(*block_, leading, run_over_first, hand_on); }) &&
           is_done;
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

  // Less than all rows take: where the source works out a column by a subquery, that is a look-up at least.
  uint64_t most_work_for_first() const {
    const auto asks_nothing = [](const SelectStmt& block) {
      return !any_child(block.columns, expr_has_subquery);
    };
    const bool asks = !comes_from_tables(queries_, select_.from, asks_nothing);
    return unless_eager(asks ? kRowsPerLookup : 2, 1 << 20) * source_->count_entries();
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

StreamPtr select_over_stream(const QueryContext& queries, const SelectStmt& select, StreamPtr source) {
  return std::make_unique<StreamBlock>(queries, select, std::move(source));
}

}  // namespace vorlane
