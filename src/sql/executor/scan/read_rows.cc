#include "sql/executor/scan/read_rows.h"

#include "base/eager.h"
#include "base/scratch.h"
#include "sql/eval/row_evaluator.h"
#include "sql/executor/scan/long_rows.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/schema/table_scope.h"
#include "sql/value/compare.h"
#include "txn/tree/find_leaf.h"

namespace vorlane {
namespace {

constexpr size_t kMostNamedBytes = unless_eager(8 << 20, 256);

// A batch of one row, whose columns point to its values.
class OneRow {
 public:
  explicit OneRow(size_t width) { memory_->values.resize(width); }
  ~OneRow() { memory_->values.clear(); }

  Row& values() noexcept { return memory_->values; }

  Batch& batch(std::span<const ColumnPosition> columns) {
    Batch& batch = memory_->batch;
    batch.select_all(1);
    batch.columns.assign(values().size(), Column());
    for (const ColumnPosition column : columns)
      batch.columns[column] = {Column::Values, ValueTag::Null, &values()[column]};
    return batch;
  }

 private:
  struct Memory {
    Row values;
    Batch batch;
  };
  Scratch<Memory> memory_;
};

}  // namespace

const Expr& BoundCondition::find(const TableRead& read, const StatementContext& context) {
  if (const Expr* shared = read.condition()) return *shared;
  // OLD and NEW are constants, too, but not for all runs. Nor is what a search looks for.
  if (!own_ || context.trigger_rows != nullptr || read.looks_for_outer_values())
    own_.emplace(read.condition_of_run(context));
  return *own_;
}

void read_rows(Txn& txn, const TableRead& read, const StatementContext& context, const BatchSink& sink) {
  BoundCondition condition;
  if (const auto key = read.bind_key(context))
    return read_named_row(txn, read, *key, context, condition, sink);
  TableScan(txn, read, context).hand_to(sink);
}

void read_named_row(Txn& txn, const TableRead& read, std::string_view key, const StatementContext& context,
                    BoundCondition& condition, const BatchSink& sink) {
  std::optional<LeafCell> cell = find_cell(txn, txn.open_tree(read.table().name).root, key);
  if (!cell) return;
  const SplitDecodePlan* const split = read.says_only_key() ? nullptr : read.split();
  const DecodePlan& rest = split != nullptr ? split->rest : read.decoded();
  LongRows stored(txn, split, rest, false);
  stored.begin({&*cell, 1});
  OneRow row(read.table().columns.size());
  const auto decode = [&](const DecodePlan& plan) {
    if (plan.reads_row()) stored.fetch(0, plan);
    plan.decode_row(key, cell->value, row.values(), context);
  };
  if (split != nullptr) {
    decode(split->tested);
    const RowEvaluator evaluate{context, table_scope(read.table())};
    if (!is_true(evaluate(condition.find(read, context), row.values()))) return;
  }
  decode(rest);
  sink(row.batch(read.decoded().columns()));
}

NamedRows read_named_rows(Txn& txn, const TableRead& read, const RowKeys& keys,
                          const StatementContext& context) {
  PathRows path(txn, read.table(),
                {.kind = AccessPath::ListedRows, .row_keys = keys, .answered = Answered::all()},
                ScanDirection::Forward);
  BatchReader reader(read, path.answered(), context);
  NamedRows named{ColumnRows(read.table().columns.size())};
  uint32_t key = 0;
  size_t bytes = 0;
  for (PassingRows found(path, reader, {}); bytes < kMostNamedBytes && found.next_decoded();) {
    named.rows.append(found.batch());
    for (const uint16_t place : found.batch().rows) {
      while (keys[key] != found.key(place)) ++key;
      named.key_of_row.push_back(key++);
      if (!read.wants_keys_only()) bytes += found.row(place, reader.rest()).size();
    }
  }
  return named;
}

}  // namespace vorlane
