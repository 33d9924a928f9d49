#include "sql/executor/set_operation.h"

#include "base/cancel.h"
#include "sql/executor/keys/key_table.h"
#include "sql/executor/select/projection.h"
#include "sql/executor/select/row_window.h"
#include "sql/executor/sort/row_sorter.h"
#include "sql/planner/order_keys.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// The rows of a set operation, before they are sorted and cut.
class Combination {
 public:
  Combination(const CompoundSelect& compound, std::vector<Collation> collations, const CancelFlag* cancel)
      : compound_(compound), cancel_(cancel), keys_(std::move(collations), KeyTable::Nan::EqualsNothing) {}

  ColumnRows of(ColumnRows left, ColumnRows right) && {
    if (compound_.op != SetOp::Union) return compare(left, right);
    if (compound_.all) {
      left.append(right);
      return left;
    }
    for (const ColumnRows* side : {&left, &right})
      for_each_batch(*side, [&](Batch& batch) { keys_.add(batch); });
    return keys_.take_keys();
  }

 private:
  template <class Visit>
  void for_each_batch(const ColumnRows& rows, Visit visit) const {
    rows.hand_to([&](Batch& batch) {
      poll_cancel(cancel_);
      visit(batch);
      return true;
    });
  }

  // INTERSECT and EXCEPT: the left rows that pass, by how often their keys are on the right.
  ColumnRows compare(const ColumnRows& left, const ColumnRows& right) {
    std::vector<uint32_t> counts;  // by the number of the key
    const auto number = [&](const Batch& batch) {
      const std::span<const uint32_t> numbers = keys_.add(batch);
      counts.resize(keys_.size());
      return numbers;
    };
    for_each_batch(right, [&](Batch& batch) {
      for (const uint32_t key : number(batch)) ++counts[key];
    });
    ColumnRows passed(left.width());
    for_each_batch(left, [&](Batch& batch) {
      const std::span<const uint32_t> numbers = number(batch);
      size_t kept = 0;
      for (size_t i = 0; i < numbers.size(); ++i)
        if (passes(counts[numbers[i]])) batch.rows[kept++] = batch.rows[i];
      batch.rows.resize(kept);
      passed.append(batch);
    });
    return passed;
  }

  // With ALL one row on the right stands for one on the left. Else the count is set so that no equal row
  // passes after this one.
  bool passes(uint32_t& count) const noexcept {
    const bool has_partner = count > 0, is_intersect = compound_.op == SetOp::Intersect;
    count = compound_.all ? count - has_partner : !is_intersect;
    return has_partner == is_intersect;
  }

  const CompoundSelect& compound_;
  const CancelFlag* const cancel_;
  KeyTable keys_;
};

// Hands the first `limit` rows to the sink, in order.
void sort(const Relation& relation, const std::vector<OrderByItem>& items, uint64_t limit,
          const StatementContext& context, const BatchSink& sink) {
  const ColumnScope scope = scope_of(relation.columns);
  const RowEvaluator evaluate{context, scope};
  const OrderKeys order(items, relation.columns, scope);
  std::vector<Expr> compared;  // the columns, and behind them the keys that are none
  for (uint32_t column = 0; column < relation.columns.size(); ++column)
    compared.push_back(InputRefExpr{column});
  std::vector<SortBy> sort_by;
  for (size_t i = 0; i < items.size(); ++i) {
    sort_by.push_back({order.outputs[i].value_or(compared.size()), order.keys[i]});
    if (!order.outputs[i]) compared.push_back(evaluate.bind(items[i].expr));
  }
  Projection projection(compared, evaluate);
  RowSorter sorter(compared.size(), sort_by, limit, Ties::Stable, context.cancel);
  relation.rows.hand_to([&](Batch& batch) { return projection.pass(batch, sorter.sink()); });
  sorter.hand_to(sink, relation.columns.size());
}

}  // namespace

Relation execute_set_operation(const CompoundSelect& compound, Relation left, Relation right,
                               const StatementContext& context) {
  poll_cancel(context.cancel);
  if (left.columns.size() != right.columns.size())
    throw SqlError(SqlError::CompoundColumnCountMismatch, left.columns.size(), right.columns.size());
  Relation all(std::move(left.columns));
  all.rows = Combination(compound, collations_of(all.columns), context.cancel)
                 .of(std::move(left.rows), std::move(right.rows));
  if (compound.order_by.empty() && !compound.offset && !compound.limit) return all;

  RowWindow window(compound.offset, compound.limit, context);
  Relation result(all.columns);
  const BatchSink keep = append_to(result.rows);
  const BatchSink cut = [&](Batch& batch) { return window.pass(batch, keep); };
  if (compound.order_by.empty())
    all.rows.hand_to(cut);
  else
    sort(all, compound.order_by, window.end(), context, cut);
  return result;
}

}  // namespace vorlane
