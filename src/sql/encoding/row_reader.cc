#include "sql/encoding/row_reader.h"

#include <algorithm>
#include <iterator>

#include "sql/encoding/null_tests.h"
#include "sql/eval/eval.h"
#include "sql/value/compare.h"

namespace vorlane {

SplitDecodePlan::SplitDecodePlan(const TableSchema& table, const Expr& condition, const DecodePlan& wanted)
    : tested(table, expr_column_positions(condition, table), find_null_tests(condition, table)),
      rest(wanted) {
  rest.leave_out(tested);
  std::ranges::set_difference(wanted.columns(), rest.columns(), std::back_inserter(tested_and_wanted));
  std::ranges::set_difference(tested.columns(), wanted.columns(), std::back_inserter(only_tested));
}

bool RowReader::meets_condition(std::string_view key, std::string_view row, Row& values,
                                const StatementContext& context) const {
  const TableSchema& table = rest_->table();
  values.resize(table.columns.size());
  split_->tested.decode_row(key, row, values, context);
  return is_true(eval_expr(*condition_, {.statement = context, .scope = table_scope(table), .row = values}));
}

}  // namespace vorlane
