#include "sql/executor/set_operation.h"

#include "base/cancel.h"
#include "sql/executor/select/projection.h"
#include "sql/executor/select/row_window.h"
#include "sql/executor/sort/row_sorter.h"
#include "sql/planner/group_columns.h"
#include "sql/planner/order_keys.h"
#include "sql/planner/wanted_rows.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"
#include "sql/value/key_table.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// Which rows of the left side INTERSECT and EXCEPT let pass, by how often their keys are on the right.
class Partners {
 public:
  Partners(const CompoundSelect& compound, std::vector<Collation> collations, const CancelFlag* cancel)
      : compound_(compound), cancel_(cancel), keys_(std::move(collations), KeyTable::Nan::EqualsNothing) {}

  void add_right(const Batch& batch) {
    for (const uint32_t key : number(batch)) ++counts_[key];
  }

  bool pass(Batch& left, const BatchSink& sink) {
    const std::span<const uint32_t> numbers = number(left);
    size_t kept = 0;
    for (size_t i = 0; i < numbers.size(); ++i)
      if (passes(counts_[numbers[i]])) left.rows[kept++] = left.rows[i];
    left.rows.resize(kept);
    return kept == 0 || sink(left);
  }

 private:
  std::span<const uint32_t> number(const Batch& batch) {
    const std::span<const uint32_t> numbers = keys_.add(batch, cancel_);
    counts_.resize(keys_.size());
    return numbers;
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
  std::vector<uint32_t> counts_;  // by the number of the key
};

class SetOperation final : public RowStream {
 public:
  SetOperation(const CompoundSelect& compound, StreamPtr left, StreamPtr right,
               const StatementContext& context)
      : RowStream(left->columns),
        compound_(compound),
        left_(std::move(left)),
        right_(std::move(right)),
        context_(context) {
    for (size_t i = 0; i < columns.size(); ++i)
      if (columns[i].data_type != right_->columns[i].data_type) columns[i].data_type = {};
  }

  void hand_to(const BatchSink& sink) override {
    check_stack();
    RowWindow window(compound_.offset, compound_.limit, context_);
    const BatchSink cut = [&](Batch& batch) { return window.pass(batch, sink); };
    compound_.order_by.empty() ? combine(cut) : sort(window.end(), cut);
  }

  bool narrow(const WantedOutput& wanted) override {
    check_stack();
    if (!passes(wanted)) return false;
    WantedOutput of_sides{.conditions = wanted.conditions, .most_entries = wanted.most_entries};
    if (only_appends(compound_)) of_sides = wanted;
    const bool left = left_->narrow(of_sides), right = right_->narrow(of_sides);
    is_narrower_ |= left || right;
    if (!wanted.most_entries) return is_narrower_;
    // Who hears a no asks again without `most_entries`, and then learns that one side is narrower already.
    const auto reads_few = [](bool is_narrower, const RowStream& side) {
      return is_narrower || side.count_entries() == 0;
    };
    return is_narrower_ && reads_few(left, *left_) && reads_few(right, *right_);
  }

  uint64_t count_entries() const override { return left_->count_entries() + right_->count_entries(); }

 private:
  // Whether what is wanted of the result means the same for the rows of both sides. Where rows are compared,
  // those that are equal must be so to each condition.
  bool passes(const WantedOutput& wanted) const {
    const bool compares_rows = compound_.op != SetOp::Union || !compound_.all;
    const auto tells_sides_apart = [&](const Expr& expr) {
      const auto* read = expr.as<InputRefExpr>();
      return read != nullptr &&
             (left_->columns[read->index].collation != right_->columns[read->index].collation ||
              (compares_rows && !has_exact_equality(columns[read->index])));
    };
    return !compound_.limit && !compound_.offset && !any_expr(wanted.conditions, tells_sides_apart) &&
           !any_expr(wanted.order_by, tells_sides_apart);
  }

  bool reopen_sources() override {
    check_stack();
    return left_->reopen() && right_->reopen();
  }

  // The rows before they are sorted and cut.
  void combine(const BatchSink& sink) {
    if (compound_.op != SetOp::Union) return compare(sink);
    if (compound_.all) return append(sink);
    KeyTable keys(collations_of(left_->columns), KeyTable::Nan::EqualsNothing);
    append([&](Batch& batch) {
      keys.add(batch, context_.cancel);
      return true;
    });
    hand_on(keys.take_keys(), sink);
  }

  void append(const BatchSink& sink) {
    bool wants_more = true;
    left_->hand_to([&](Batch& batch) { return wants_more = sink(batch); });
    if (wants_more) right_->hand_to(sink);
  }

  // The left side runs first, so that its failure is the one reported.
  void compare(const BatchSink& sink) {
    const ColumnRows left = left_->take_rows();
    Partners partners(compound_, collations_of(left_->columns), context_.cancel);
    right_->hand_to([&](Batch& batch) {
      partners.add_right(batch);
      return true;
    });
    hand_on(left, [&](Batch& batch) { return partners.pass(batch, sink); });
  }

  void hand_on(const ColumnRows& rows, const BatchSink& sink) const {
    rows.hand_to([&](Batch& batch) {
      poll_cancel(context_.cancel);
      return sink(batch);
    });
  }

  // Hands on the first `limit` rows, in order.
  void sort(uint64_t limit, const BatchSink& sink) {
    const std::vector<OrderByItem>& items = compound_.order_by;
    const ColumnScope scope = scope_of(left_->columns);
    const RowEvaluator evaluate{context_, scope};
    const OrderKeys order(items, left_->columns, scope);
    std::vector<Expr> compared;  // the columns, and behind them the keys that are none
    for (uint32_t column = 0; column < columns.size(); ++column) compared.push_back(InputRefExpr{column});
    std::vector<SortBy> sort_by;
    for (size_t i = 0; i < items.size(); ++i) {
      sort_by.push_back({order.outputs[i].value_or(compared.size()), order.keys[i]});
      if (!order.outputs[i]) compared.push_back(evaluate.bind(items[i].expr));
    }
    Projection projection(compared, evaluate);
    RowSorter sorter(compared.size(), sort_by, limit, Ties::Stable, context_.cancel);
    combine([&](Batch& batch) { return projection.pass(batch, sorter.sink()); });
    sorter.hand_to(sink, columns.size());
  }

  const CompoundSelect& compound_;
  const StreamPtr left_, right_;
  const StatementContext& context_;
  bool is_narrower_ = false;  // one side or both
};

}  // namespace

StreamPtr open_set_operation(const CompoundSelect& compound, StreamPtr left, StreamPtr right,
                             const StatementContext& context) {
  if (left->columns.size() != right->columns.size())
    throw SqlError(SqlError::CompoundColumnCountMismatch, left->columns.size(), right->columns.size());
  return std::make_unique<SetOperation>(compound, std::move(left), std::move(right), context);
}

}  // namespace vorlane
