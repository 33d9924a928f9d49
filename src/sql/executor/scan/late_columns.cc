#include "sql/executor/scan/late_columns.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/eager.h"
#include "base/ordered_set.h"
#include "sql/encoding/key_codec.h"
#include "sql/executor/scan/long_rows.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/schema/table_scope.h"

namespace vorlane {
namespace {

constexpr uint64_t kLeastWorkToFetch = unless_eager(1, 0);

// Whether some column that may be long is not read in the first step.
bool leave_out_long_column(const TableRead& wanted, const Expr* where,
                           const std::vector<ColumnPosition>& first) {
  const TableSchema& table = wanted.table();
  const auto tested = where != nullptr ? expr_column_positions(*where, table) : std::vector<ColumnPosition>();
  const auto is_left_out = [&](ColumnPosition column) {
    return form_of(table.columns[column].data_type.tag) >= Column::Texts &&
           !wanted.decoded().only_tests(column) && !std::ranges::binary_search(first, column) &&
           !std::ranges::binary_search(tested, column);
  };
  return std::ranges::any_of(wanted.decoded().columns(), is_left_out);
}

}  // namespace

LateColumns::LateColumns(Txn& txn, const TableRead& wanted, const Expr* where,
                         const std::vector<ColumnPosition>& telling, const StatementContext& context)
    : txn_(txn), wanted_(wanted), context_(context) {
  const TableSchema& table = wanted.table();
  const DecodePlan& decoded = wanted.decoded();
  // A VIRTUAL column may fail, and a budget would be charged for the rows that are left.
  if (txn.limits.budget != nullptr || decoded.computes_columns() ||
      work_to_fetch(txn, decoded) < kLeastWorkToFetch)
    return;
  std::vector<ColumnPosition> first = table.primary_key;
  first.insert(first.end(), telling.begin(), telling.end());
  make_ordered_set(first);
  if (!leave_out_long_column(wanted, where, first)) return;
  std::vector<ColumnPosition> null_tests;
  std::ranges::copy_if(first, std::back_inserter(null_tests),
                       [&](ColumnPosition column) { return decoded.only_tests(column); });
  first_step_.emplace(
      table, WantedRows{.where = where, .columns = std::move(first), .null_tests = std::move(null_tests)},
      SuppliedRows::of(context));
}

bool LateColumns::pass(Batch& batch, const BatchSink& sink) const {
  if (!first_step_) return sink(batch);
  bool wants_more = true;
  AccessPath rows{.kind = AccessPath::ListedRows,
                  .row_keys = keys_of_rows(wanted_.table(), batch),
                  .answered = Answered::all()};
  TableScan(txn_, wanted_, {.path = std::move(rows)}, context_).hand_to([&](Batch& whole) {
    return wants_more = sink(whole);
  });
  return wants_more;
}

RowKeys keys_of_rows(const TableSchema& table, const Batch& batch) {
  RowKeys keys;
  keys.reserve(batch.rows.size());
  for (const uint16_t place : batch.rows) {
    std::string& key = keys.emplace_back();
    for (const ColumnPosition column : table.primary_key)
      encode_key_value(batch.columns[column].at(place), key);
  }
  return keys;
}

}  // namespace vorlane
