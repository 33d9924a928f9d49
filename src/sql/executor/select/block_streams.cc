#include "sql/executor/select/block_streams.h"

#include <optional>
#include <utility>

#include "sql/executor/join/kept_sides.h"
#include "sql/executor/scan/read_rows.h"
#include "sql/executor/select/block.h"
#include "sql/executor/select/planned_join.h"
#include "sql/executor/select/select_from_table.h"
#include "sql/executor/select/select_plan.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/table_select.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

SelectPlan find_plan(const QueryContext& queries, const SelectStmt& select) {
  return queries.plans != nullptr ? queries.plans->find(select) : SelectPlan();
}

void keep_plan(const QueryContext& queries, const SelectStmt& select, SelectPlan plan) {
  if (queries.plans != nullptr) queries.plans->keep(select, std::move(plan));
}

// A block without subqueries over one table.
class TableBlock final : public RowStream {
 public:
  TableBlock(const QueryContext& queries, std::shared_ptr<const TableSelect> plan)
      : RowStream(plan->block.output),
        txn_(queries.txn),
        plan_(std::move(plan)),
        block_(plan_->block, {queries.context, table_scope(plan_->read.table())}) {}

  void hand_to(const BatchSink& sink) override { select_from_table(txn_, *plan_, block_, sink); }

 private:
  Txn& txn_;
  const std::shared_ptr<const TableSelect> plan_;
  SelectBlock block_;
};

StreamPtr open_table_block(const QueryContext& queries, const SelectStmt& select, const TableSchema& table,
                           RowOrder order) {
  std::shared_ptr<const TableSelect> plan = find_plan(queries, select).table;
  if (plan == nullptr) {
    plan = std::make_shared<const TableSelect>(table, select, SuppliedRows::of(queries.context), order);
    keep_plan(queries, select, {.table = plan});
  }
  return std::make_unique<TableBlock>(queries, std::move(plan));
}

class TableBlockWithSlots final : public RowStream {
 public:
  TableBlockWithSlots(const QueryContext& queries, std::shared_ptr<const TableSelectWithSlots> plan)
      : queries_(queries),
        plan_(std::move(plan)),
        block_(queries, *plan_->rest, source_columns(plan_->read.table()), table_scope(plan_->read.table())) {
    columns = block_.output();
    if (!block_.serves_again()) limit_to_one_run();
  }

  void hand_to(const BatchSink& sink) override {
    const BatchProducer scan = [this](const BatchSink& rows) {
      read_rows(queries_.txn, plan_->read, queries_.context, rows);
    };
    block_.run_after_plain_condition(scan, sink);
  }

 private:
  const QueryContext& queries_;
  const std::shared_ptr<const TableSelectWithSlots> plan_;
  BlockWithSlots block_;
};

StreamPtr open_table_block_with_subqueries(const QueryContext& queries, const SelectStmt& select,
                                           const TableSchema& table) {
  auto rest = std::make_shared<const PreparedSelect>(queries, select, table_scope(table));
  if (rest->slots.empty()) {
    StreamPtr stream = open_table_block(queries, rest->select, table, RowOrder::OfPath);
    if (rest->lasts == Lasts::OneRun) stream->limit_to_one_run();
    stream->keep_alive(std::move(rest));
    return stream;
  }
  auto plan = std::make_shared<const TableSelectWithSlots>(table, rest, SuppliedRows::of(queries.context));
  // Only running them tells the columns of WITH entries.
  if (rest->lasts == Lasts::Always && queries.ctes.empty())
    keep_plan(queries, select, {.table_with_slots = plan});
  return std::make_unique<TableBlockWithSlots>(queries, std::move(plan));
}

// A block over joins. These are opened for each run, with the plan of the last one if that serves.
class JoinBlock final : public RowStream {
 public:
  JoinBlock(const QueryContext& queries, const SelectStmt& select)
      : queries_(queries),
        select_(select),
        plan_(find_plan(queries, select).join),
        join_(std::in_place, queries, select, plan_ != nullptr ? plan_->join : nullptr),
        join_plan_(join_->plan()),
        sides_(queries, select, join_plan_, has_kept_plan() ? queries.parts : nullptr) {
    columns = contains_subquery(select) ? prepare_subqueries() : bind_block();
    if (!join_plan_->serves_other_runs) limit_to_one_run();
  }

  void hand_to(const BatchSink& sink) override {
    const BatchProducer joined = [this](const BatchSink& rows) { join_->run(rows, &sides_); };
    block_ ? block_->run(joined, sink) : with_slots_->run(joined, sink);
  }

 private:
  bool has_kept_plan() const noexcept { return plan_ != nullptr && plan_->join == join_plan_; }

  const std::vector<SourceColumn>& bind_block() {
    if (!has_kept_plan()) {
      plan_ = std::make_shared<const JoinSelect>(select_, join_plan_, SuppliedRows::of(queries_.context));
      if (join_plan_->serves_other_runs) keep_plan(queries_, select_, {.join = plan_});
    }
    return block_.emplace(plan_->block, RowEvaluator{queries_.context, join_plan_->scope}).output();
  }

  const std::vector<SourceColumn>& prepare_subqueries() {
    prepared_.emplace(queries_, behind_join(select_, *join_plan_), join_plan_->scope);
    with_slots_.emplace(queries_, *prepared_, join_plan_->columns, join_plan_->scope);
    if (!with_slots_->serves_again()) limit_to_one_run();
    return with_slots_->output();
  }

  bool reopen_sources() override { return join_.emplace(queries_, select_, join_plan_).plan() == join_plan_; }

  const QueryContext& queries_;
  const SelectStmt& select_;
  std::shared_ptr<const JoinSelect> plan_;  // null with subqueries
  std::optional<PlannedJoin> join_;
  const std::shared_ptr<const JoinPlan> join_plan_;
  KeptSides sides_;
  std::optional<SelectBlock> block_;        // without subqueries,
  std::optional<PreparedSelect> prepared_;  // or with them
  std::optional<BlockWithSlots> with_slots_;
};

class StreamBlock final : public RowStream {
 public:
  StreamBlock(const QueryContext& queries, const SelectStmt& select, StreamPtr source)
      : source_(std::move(source)), scope_(scope_of(source_->columns)) {
    if (!contains_subquery(select)) {
      columns = block_.emplace(select, source_->columns, scope_, queries.context).output();
      return;
    }
    columns =
        with_slots_.emplace(queries, prepared_.emplace(queries, select, scope_), source_->columns, scope_)
            .output();
    if (!with_slots_->serves_again()) limit_to_one_run();
  }

  void hand_to(const BatchSink& sink) override {
    check_stack();
    const BatchProducer produce = [this](const BatchSink& rows) {
      // The way of a batch up through nested blocks takes as much stack again as the way down.
      source_->hand_to([&rows](Batch& batch) {
        check_stack();
        return rows(batch);
      });
    };
    block_ ? block_->run(produce, sink) : with_slots_->run(produce, sink);
  }

 private:
  bool reopen_sources() override { return source_->reopen(); }

  const StreamPtr source_;
  const ColumnScope scope_;
  std::optional<SelectBlock> block_;        // without subqueries,
  std::optional<PreparedSelect> prepared_;  // or with them
  std::optional<BlockWithSlots> with_slots_;
};

}  // namespace

StreamPtr select_over_table(const QueryContext& queries, const SelectStmt& select, const TableSchema& table,
                            RowOrder order) {
  if (!contains_subquery(select)) return open_table_block(queries, select, table, order);
  if (auto plan = find_plan(queries, select).table_with_slots)
    return std::make_unique<TableBlockWithSlots>(queries, std::move(plan));
  return open_table_block_with_subqueries(queries, select, table);
}

StreamPtr select_over_joins(const QueryContext& queries, const SelectStmt& select) {
  if (!any_child(select, expr_has_subquery)) return std::make_unique<JoinBlock>(queries, select);
  const auto with_results = std::make_shared<SelectStmt>(select);
  const bool results_last = run_constant_subqueries(queries, *with_results);
  StreamPtr stream = std::make_unique<JoinBlock>(queries, *with_results);
  stream->keep_alive(with_results);
  if (!results_last) stream->limit_to_one_run();
  return stream;
}

StreamPtr select_over_stream(const QueryContext& queries, const SelectStmt& select, StreamPtr source) {
  return std::make_unique<StreamBlock>(queries, select, std::move(source));
}

}  // namespace vorlane
