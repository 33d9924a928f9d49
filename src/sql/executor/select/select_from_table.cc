#include "sql/executor/select/select_from_table.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/eager.h"
#include "base/ordered_set.h"
#include "sql/executor/row_stream.h"
#include "sql/executor/scan/best_ranked.h"
#include "sql/executor/scan/late_columns.h"
#include "sql/executor/scan/nearest_rows.h"
#include "sql/executor/scan/read_rows.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/first_rows.h"
#include "sql/executor/select/open_block.h"
#include "sql/executor/select/projection.h"
#include "sql/executor/sort/row_sorter.h"
#include "sql/planner/costs.h"
#include "sql/planner/select_label.h"
#include "sql/planner/table_select.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// One run of a TableSelect. It finds the fewest rows that give the block its result.
class TableRun {
 public:
  TableRun(Txn& txn, const TableSelect& plan, OpenBlock& block, const BatchSink& sink)
      : txn_(txn), plan_(plan), block_(block), sink_(sink) {}

  void run() const {
    if (window_.limit == 0) return run_rest([](const BatchSink&) {});
    if (plan_.nearest) return select_nearest();
    if (const auto key = plan_.read.bind_key(context_)) return select_named_row(*key);
    if (plan_.condition == nullptr && counts_all_rows(plan_.select)) return count_all_rows();
    if (const auto rows = read_extremes()) return run_rest(batches_of(*rows));
    if (!select_from_leading_rows(most_leading_rows())) select_from_all_rows();
  }

  // Only the block knows how many rows the rest of WHERE lets pass.
  bool select_from_few_rows(uint64_t most_rows, uint64_t work_behind = 0) const {
    const auto run_over_first = [&](uint64_t count, const BatchSink& sink) {
      // For each row at least one other is looked up.
      ChosenRead chosen = choose_read(txn_, plan_.read, context_, count, kRowsPerLookup + work_behind);
      if (!chosen.reads_first_rows_only) return RanOver::None;
      return run_over(std::move(chosen), sink) < count ? RanOver::AllRows : RanOver::FirstRows;
    };
    return plan_.limited_by &&
           select_from_first_rows(block_, std::nullopt, run_over_first, sink_, {.most = most_rows});
  }

 private:
  // Of rows that meet the plan's condition.
  void run_rest(const BatchProducer& rows) const { block_.run_after_plain_condition(rows, sink_); }

  void select_nearest() const {
    const ColumnRows rows(width_, find_nearest_rows(txn_, plan_, window_.end(), context_));
    block_.run_after_order(batches_of(rows), sink_);
  }

  void select_named_row(const std::string& key) const {
    run_rest([this, &key](const BatchSink& sink) {
      read_named_row(txn_, plan_.read, key, context_, block_.plain_condition(), sink);
    });
  }

  // A tree knows how many entries it has.
  void count_all_rows() const {
    txn_.check();
    const auto count = static_cast<int64_t>(txn_.open_tree(table_.name).entries);
    Batch row{1, {{Column::Numbers, ValueTag::Integer, &count}}, {0}};
    RowWindow(window_).pass(row, sink_);
  }

  // The rows that have the least and greatest values that the block asks for. Nothing unless trees lead to
  // them.
  std::optional<ColumnRows> read_extremes(uint64_t work_behind = 0) const {
    if (plan_.extremes.empty()) return std::nullopt;
    ColumnRows rows(width_);
    for (const TableRead& read : plan_.extremes) {
      ChosenRead chosen = choose_read(txn_, read, context_, 1, work_behind);
      if (!chosen.reads_first_rows_only) return std::nullopt;
      for (TableScan scan(txn_, read, std::move(chosen), context_); scan.next();) {
        const ColumnPosition column = read.first_by().columns.front();
        Row& first = scan.decode();
        if (column >= width_) {  // it is worked out of the row, and is the only one
          rows.append_row(first);
          continue;
        }
        // Equal values can differ, and the first one counts: a row must not bring one along for another
        // column.
        Row row(width_);
        row[column] = std::move(first[column]);
        rows.append_row(row);
      }
    }
    return rows;
  }

  // Whether the first rows are less work, an estimate says. It has no say in whether the block fails: where
  // one of all rows does, the first ones tell if that row is wanted.
  void select_from_all_rows() const {
    if (!plan_.limited_by && plan_.leading_read == nullptr && plan_.extremes.empty()) return select_rows();
    const BatchProducer all_rows = [this](const BatchSink& sink) {
      TableRun(txn_, plan_, block_, sink).select_rows();
    };
    if (try_to_hand_on(all_rows, sink_)) return;
    if (const auto rows = read_extremes(kMoreThanAnyRead)) return run_rest(batches_of(*rows));
    if (!select_from_leading_rows(UINT64_MAX, kMoreThanAnyRead)) select_rows(kMoreThanAnyRead);
  }

  // The first groups may need few rows. False: all are to be read.
  bool select_from_leading_rows(uint64_t most, uint64_t work_behind = 0) const {
    if (plan_.leading_read == nullptr) return false;
    const auto run_over = [&](uint64_t count, const BatchSink& sink) {
      ChosenRead chosen = choose_read(txn_, *plan_.leading_read, context_, count, work_behind);
      if (!chosen.reads_first_rows_only) return RanOver::None;
      TableScan scan(txn_, *plan_.leading_read, std::move(chosen), context_);
      ColumnRows rows(width_);
      scan.hand_forward_to(append_to(rows));
      const RanOver ran_over = keep_telling_rows(rows, plan_.leading, count, context_.cancel);
      block_.run_after_plain_condition(batches_of(rows), sink);
      return ran_over;
    };
    return select_from_first_rows(block_, plan_.leading, run_over, sink_, {.most = most});
  }

  // How many leading rows are less work than all, which are read one beside the other, and for which
  // subqueries may run.
  uint64_t most_leading_rows() const {
    if (plan_.leading_read == nullptr) return 0;
    const BoundRead read = plan_.leading_read->bind(context_);
    const AccessPath* const ordered = read.ordered_path ? &read.ordered_path->path : nullptr;
    if (!read.comes_in_order && ordered == nullptr) return 0;
    const uint64_t all = estimate_read(txn_, plan_.read, context_, UINT64_MAX);
    if (all < kRowsPerQuery) return 0;
    if (read.comes_in_order || ordered->is_covering) return all / 4;
    // Where each row is fetched for the test, it takes little more to look it up as well.
    if (work_to_test(txn_, plan_.read) >= kRowsPerLookup) return all / 4;
    if (!plan_.is_condition_whole) return all / kRowsPerLookup;
    // Nobody knows how many rows a condition drops that keys do not answer.
    return ordered->answered.is_all() ? all / kRowsPerLookupOfFew : 0;
  }

  void select_rows(uint64_t work_behind = 0) const {
    if (!plan_.is_condition_whole) return select_with_slots(work_behind);
    ChosenRead chosen =
        choose_read(txn_, plan_.read, context_, plan_.limited_by ? window_.end() : UINT64_MAX, work_behind);
    const TableColumn* const top_column = find_heap_column(chosen);
    const auto rank_order = find_rank_order(plan_, chosen.path, context_);
    if (rank_order)
      chosen.path = list_best_ranked(txn_, plan_.read, chosen.path, *rank_order, window_.end(), context_);
    if (top_column != nullptr) return select_best(std::move(chosen), *top_column);
    if (chosen.limit == UINT64_MAX && !rank_order && select_few_long_rows(chosen)) return;
    if (chosen.limit == UINT64_MAX && wants_all_rows() && is_long_way(chosen.path)) {
      if (follows_key_order(chosen.path, table_))
        chosen = ChosenRead();  // the whole table
      else if (!plan_.block.keeps_no_rows() && !order_of(*chosen.path.index).empty())
        return select_sorted_back(*chosen.path.index);
    }
    const bool is_sorted = has_one_row(chosen) && !block_.has_subqueries();
    TableScan scan(txn_, plan_.read, std::move(chosen), context_);
    if (is_sorted)
      return block_.run_after_order([&scan](const BatchSink& sink) { scan.hand_to(sink); }, sink_);
    run_rest([&scan](const BatchSink& sink) { scan.hand_forward_to(sink); });
  }

  // Whether only the first row comes, in an order of which nothing is left to work out.
  bool has_one_row(const ChosenRead& chosen) const {
    if (!plan_.limited_by || chosen.limit != 1) return false;
    if (plan_.limited_by->use == ColumnOrder::Loose) return true;
    return plan_.limited_by->use == ColumnOrder::Whole &&
           (chosen.direction == ScanDirection::Forward ||
            chosen.ordering_key_columns == table_.primary_key.size());
  }

  void select_with_slots(uint64_t work_behind) const {
    if (select_from_few_rows(UINT64_MAX, work_behind)) return;
    ChosenRead chosen = choose_read(txn_, plan_.read, context_, UINT64_MAX);
    chosen.direction = ScanDirection::Forward;
    if (!select_few_long_rows(chosen)) run_over(std::move(chosen), sink_);
  }

  // Runs a block with slots in its WHERE over the rows of a path. Of long ones, only those are read as a
  // whole that it lets pass. Gives how many met the plan's condition.
  uint64_t run_over(ChosenRead chosen, const BatchSink& sink) const {
    std::optional<LateColumns> late;
    if (!block_.numbers_rows() && !chosen.path.is_covering)
      late.emplace(txn_, plan_.read, plan_.condition, plan_.tested_behind, context_);
    const bool are_late = late && late->are_late();
    TableScan scan(txn_, are_late ? late->first_step() : plan_.read, std::move(chosen), context_);
    uint64_t count = 0;
    const BatchProducer rows = [&](const BatchSink& next) {
      scan.hand_forward_to([&](Batch& batch) {
        count += batch.rows.size();
        return next(batch);
      });
    };
    const BatchProducer whole = [&](const BatchSink& next) {
      block_.filter(rows, [&](Batch& batch) { return late->pass(batch, next); });
    };
    are_late ? block_.run_after_where(whole, sink) : block_.run_after_plain_condition(rows, sink);
    return count;
  }

  // What ORDER BY compares: the columns of the table, and behind them its keys.
  struct ComparedRow {
    std::vector<Expr> exprs;
    std::vector<SortBy> sort_by;
    std::vector<ColumnPosition> columns;  // that the keys read
  };

  // Where few of many rows are shown, in an order that no tree has, and nothing but that is worked out for
  // all.
  std::optional<ComparedRow> find_order_of_few(const ChosenRead& chosen) const {
    const BlockPlan& block = plan_.block;
    const auto is_plain = [](const Expr& item) { return plain_column(item).has_value(); };
    if (!plan_.select.limit || block.sort_by.empty() || !keeps_rows_apart(plan_.select) ||
        (block.projects_first && !std::ranges::all_of(block.items, is_plain)) ||
        (plan_.limited_by && chosen.reads_first_rows_only) ||
        window_.end() > txn_.open_tree(table_.name).entries / kLongRowsPerLookup)
      return std::nullopt;
    ComparedRow row{.sort_by = block.sort_by};
    for (uint32_t column = 0; column < width_; ++column) row.exprs.push_back(InputRefExpr{column});
    for (SortBy& by : row.sort_by) {
      const Expr& key = block.compared[by.column];
      if (reads_slot(key)) return std::nullopt;
      any_expr(key, [&](const Expr& node) {
        if (const auto column = plain_column(node))
          row.columns.push_back(static_cast<ColumnPosition>(*column));
        return false;
      });
      by.column = static_cast<uint32_t>(row.exprs.size());
      row.exprs.push_back(key);
    }
    return row;
  }

  // Of long rows, reads first what WHERE and such an order ask for, and then those that are shown. False
  // where that spares nothing.
  bool select_few_long_rows(const ChosenRead& chosen) const {
    if (block_.numbers_rows() || chosen.path.is_covering) return false;
    std::optional<ComparedRow> row = find_order_of_few(chosen);
    if (!row) return false;
    row->columns.insert(row->columns.end(), plan_.tested_behind.begin(), plan_.tested_behind.end());
    const LateColumns late(txn_, plan_.read, plan_.condition, row->columns, context_);
    if (!late.are_late()) return false;

    const RowEvaluator evaluate{context_, table_scope(table_)};
    Projection compared(row->exprs, evaluate);
    RowSorter first(row->exprs.size(), row->sort_by, window_.end(), Ties::Stable, context_.cancel);
    TableScan scan(txn_, late.first_step(), chosen, context_);
    const BatchSink keep = first.sink();
    block_.filter([&](const BatchSink& next) { scan.hand_forward_to(next); },
                  [&](Batch& batch) { return compared.pass(batch, keep); });
    const BatchProducer shown = [&](const BatchSink& next) {
      first.hand_to([&](Batch& batch) { return late.pass(batch, next); }, width_);
    };
    block_.run_after_order(shown, sink_);
    return true;
  }

  // The column by which a heap keeps the best rows. Null: equal rows stay in their order.
  const TableColumn* find_heap_column(const ChosenRead& chosen) const {
    if (plan_.select.order_by.empty() || plan_.row_order != RowOrder::OfPath || block_.has_subqueries())
      return nullptr;
    if (plan_.limited_by && chosen.has_ordering_tree) return nullptr;
    return find_top_column(plan_.select, table_, context_);
  }

  void select_best(ChosenRead chosen, const TableColumn& column) const {
    const SortBy sort_by{column.position, plan_.block.order.keys.front()};
    RowSorter best(width_, {&sort_by, 1}, window_.end(), Ties::AsHeap, context_.cancel);
    // To look a row up takes as long as to keep several whole ones.
    if (window_.end() > txn_.open_tree(table_.name).entries / kRowsPerLookup) {
      TableScan(txn_, plan_.read, std::move(chosen), context_).hand_to(best.sink());
      return block_.run_after_order([&](const BatchSink& sink) { best.hand_to(sink, width_); }, sink_);
    }
    TableScan scan(txn_, plan_.read, {list_best(std::move(chosen), column.position, best)}, context_);
    block_.run_after_order([&scan](const BatchSink& sink) { scan.hand_to(sink); }, sink_);
  }

  // A path to the first rows, in order. Of all others only their keys and the one column are decoded.
  AccessPath list_best(ChosenRead chosen, ColumnPosition column, RowSorter& best) const {
    std::vector<ColumnPosition> columns = table_.primary_key;
    columns.push_back(column);
    const TableRead read(table_, {.where = plan_.condition, .columns = std::move(columns)},
                         SuppliedRows::of(context_));
    TableScan(txn_, read, std::move(chosen), context_).hand_to(best.sink());

    AccessPath path{.kind = AccessPath::ListedRows, .answered = Answered::all()};
    const auto list_keys = [&](Batch& batch) {
      std::ranges::move(keys_of_rows(table_, batch), std::back_inserter(path.row_keys));
      return true;
    };
    best.hand_to(list_keys, width_);
    return path;
  }

  // Whether the last row can matter as much as the first.
  bool wants_all_rows() const {
    return window_.end() == UINT64_MAX || plan_.block.groups || !plan_.select.order_by.empty();
  }

  // Whether the path is so wide a range of an index that it is less work to read the whole table, and even to
  // sort what passes, than to look each row up.
  bool is_long_way(const AccessPath& path) const {
    constexpr uint64_t kRowsPerSortedLookup = unless_eager(kRowsPerLookup / 2, 4);
    return path.kind == AccessPath::IndexScan && !path.is_covering && !path.keeps_key_order &&
           path.index->is_plain() &&
           estimate_rows(txn_, table_, path) > txn_.open_tree(table_.name).entries / kRowsPerSortedLookup;
  }

  // How the entries of an index lie. Empty where sorting cannot tell: a REAL has two zeros.
  std::vector<SortBy> order_of(const IndexDef& index) const {
    std::vector<SortBy> order;
    const TreeKeys& keys = TreeKeys::of(table_);
    for (const ColumnPosition position : keys.of_index(index).columns) {
      const TableColumn& column = keys.column(position);
      if (!keys.is_of_table(position) || !sorts_as_stored(column) || column.data_type.tag == ValueTag::Real)
        return {};
      order.push_back({position, {}});
      order.back().key.collation = column.comparison_collation();
    }
    return order;
  }

  void select_sorted_back(const IndexDef& index) const {
    const std::vector<SortBy> order = order_of(index);
    std::optional<std::vector<ColumnPosition>> columns = plan_.columns;
    if (columns) {
      for (const SortBy& by : order) columns->push_back(static_cast<ColumnPosition>(by.column));
      make_ordered_set(*columns);
    }
    const TableRead read(table_, {.where = plan_.condition, .columns = std::move(columns)},
                         SuppliedRows::of(context_));
    RowSorter rows(width_, order, UINT64_MAX, Ties::Stable, context_.cancel);
    TableScan(txn_, read, ChosenRead(), context_).hand_to(rows.sink());
    run_rest([&](const BatchSink& sink) { rows.hand_to(sink, width_); });
  }

  Txn& txn_;
  const TableSelect& plan_;
  OpenBlock& block_;
  const BatchSink& sink_;
  const StatementContext& context_ = block_.context();
  const RowWindow window_ = block_.window();
  const TableSchema& table_ = plan_.read.table();
  const size_t width_ = table_.columns.size();
};

}  // namespace

Relation select_from_table(Txn& txn, const TableSelect& plan, const StatementContext& context) {
  Relation result(plan.block.output);
  select_from_table(txn, plan, context, append_to(result.rows));
  return result;
}

void select_from_table(Txn& txn, const TableSelect& plan, const StatementContext& context,
                       const BatchSink& sink) {
  OpenBlock block(plan.block, {context, table_scope(plan.read.table())});
  select_from_table(txn, plan, block, sink);
}

void select_from_table(Txn& txn, const TableSelect& plan, OpenBlock& block, const BatchSink& sink) {
  TableRun(txn, plan, block, sink).run();
}

bool select_from_few_rows(Txn& txn, const TableSelect& plan, OpenBlock& block, uint64_t most_rows,
                          const BatchSink& sink) {
  return TableRun(txn, plan, block, sink).select_from_few_rows(most_rows);
}

}  // namespace vorlane
