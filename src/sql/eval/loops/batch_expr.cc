#include "sql/eval/loops/batch_expr.h"

#include <algorithm>
#include <exception>
#include <vector>

#include "sql/eval/columns_read.h"
#include "sql/eval/comparison.h"
#include "sql/eval/functions.h"
#include "sql/eval/like.h"
#include "sql/eval/loops/operator_loops.h"
#include "sql/eval/membership.h"
#include "sql/eval/stands_still.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

using Node = std::unique_ptr<BatchExpr>;
using PlaceList = std::vector<uint16_t>;

Operand truth(bool value) {
  static constexpr int64_t kTruths[] = {0, 1};
  return {{Column::Numbers, ValueTag::Boolean, &kTruths[value]}, 0};
}

// An expression that has one value for all rows of a batch.
class Constant final : public BatchExpr {
 public:
  Constant(const Expr& expr, const RowEvaluator& evaluate) : expr_(expr), evaluate_(evaluate) {}

  Value value() const { return evaluate_(expr_, {}); }
  bool cannot_fail(const Batch&) override {
    value();  // if it fails, then for all rows
    return true;
  }

 private:
  Operand compute(const Places&) override { return result_.scalar(value()); }

  const Expr& expr_;
  const RowEvaluator& evaluate_;
  OperandBuffer result_;
};

// An expression that has no loop.
class EachRow : public BatchExpr {
 public:
  EachRow(const Expr& expr, const RowEvaluator& evaluate)
      : expr_(expr), evaluate_(evaluate), read_(expr, evaluate.context) {}

 protected:
  Operand compute(const Places& places) override {
    BatchRow row(places.batch, read_);
    return result_.fill_with_values(places, evaluate_.cancel(),
                                    [&](size_t place) { return evaluate_(expr_, row.at(place)); });
  }

  const Expr& expr_;
  const RowEvaluator& evaluate_;

 private:
  const ColumnsRead read_;
  OperandBuffer result_;
};

// A column of the batch. If that lacks it, `eval_expr` says so.
class Input final : public EachRow {
 public:
  using EachRow::EachRow;

  const Column* find(const Batch& batch) const {
    const uint32_t position = *plain_column(expr_);
    return position < batch.columns.size() ? &batch.columns[position] : nullptr;
  }
  bool cannot_fail(const Batch& batch) override { return find(batch) != nullptr; }

 private:
  Operand compute(const Places& places) override {
    const Column* const column = find(places.batch);
    return column != nullptr ? Operand{*column} : EachRow::compute(places);
  }
};

class Binary final : public BatchExpr {
 public:
  Binary(const BinaryExpr& expr, const RowEvaluator& evaluate)
      : left_(make_batch_expr(*expr.left, evaluate)),
        right_(make_batch_expr(*expr.right, evaluate)),
        op_(expr.op),
        joins_truths_((op_ == BinOp::And || op_ == BinOp::Or) && gives_boolean(*expr.left) &&
                      gives_boolean(*expr.right)),
        collation_(resolve_comparison_collation(expr.collation, *expr.left, *expr.right, evaluate.scope)),
        loops_(evaluate.context) {}

  // AND evaluates both sides, but nobody can tell if one that cannot fail sees only what the other has left.
  size_t keep_true(const Batch& batch, std::span<uint16_t> places) override {
    check_stack();
    if (op_ != BinOp::And || !joins_truths_) return BatchExpr::keep_true(batch, places);
    BatchExpr *first = left_.get(), *second = right_.get();
    if (!second->cannot_fail(batch)) {
      if (!first->cannot_fail(batch)) return BatchExpr::keep_true(batch, places);
      std::swap(first, second);
    }
    const size_t kept = first->keep_true(batch, places);
    return kept == 0 ? 0 : second->keep_true(batch, places.first(kept));
  }

  bool cannot_fail(const Batch& batch) override {
    check_stack();
    return (is_comparison(op_) || joins_truths_) && right_->cannot_fail(batch) && left_->cannot_fail(batch);
  }

 private:
  Operand compute(const Places& places) override {
    const Operand left = left_->evaluate(places);
    return loops_.binary(left, op_, right_->evaluate(places), collation_, places);
  }

  const Node left_, right_;
  const BinOp op_;
  const bool joins_truths_;
  const Collation collation_;
  OperatorLoops loops_;
};

// What nodes with one main operand have in common.
class OverOperand : public BatchExpr {
 protected:
  OverOperand(const Expr& operand, const RowEvaluator& evaluate)
      : operand_(make_batch_expr(operand, evaluate)), loops_(evaluate.context) {}

  const Node operand_;
  OperatorLoops loops_;
};

class Unary final : public OverOperand {
 public:
  Unary(const UnaryExpr& expr, const RowEvaluator& evaluate)
      : OverOperand(*expr.operand, evaluate),
        op_(expr.op),
        negates_truth_(op_ == UnOp::Not && gives_boolean(*expr.operand)) {}

  bool cannot_fail(const Batch& batch) override { return negates_truth_ && operand_->cannot_fail(batch); }

 private:
  Operand compute(const Places& places) override {
    return loops_.unary(op_, operand_->evaluate(places), places);
  }

  const UnOp op_;
  const bool negates_truth_;
};

class NullTest final : public OverOperand {
 public:
  NullTest(const IsNullExpr& expr, const RowEvaluator& evaluate)
      : OverOperand(*expr.operand, evaluate), negated_(false) {}
  NullTest(const IsNotNullExpr& expr, const RowEvaluator& evaluate)
      : OverOperand(*expr.operand, evaluate), negated_(true) {}

  bool cannot_fail(const Batch& batch) override { return operand_->cannot_fail(batch); }

 private:
  Operand compute(const Places& places) override {
    return loops_.is_null(operand_->evaluate(places), negated_, places);
  }

  const bool negated_;
};

class DistinctTest final : public BatchExpr {
 public:
  DistinctTest(const IsDistinctFromExpr& expr, const RowEvaluator& evaluate)
      : left_(make_batch_expr(*expr.left, evaluate)),
        right_(make_batch_expr(*expr.right, evaluate)),
        negated_(expr.negated),
        collation_(resolve_comparison_collation(*expr.left, *expr.right, evaluate.scope)),
        loops_(evaluate.context) {}

  bool cannot_fail(const Batch& batch) override {
    return left_->cannot_fail(batch) && right_->cannot_fail(batch);
  }

 private:
  Operand compute(const Places& places) override {
    const Operand left = left_->evaluate(places), right = right_->evaluate(places);
    const Operand equal = loops_.binary(left, BinOp::Eq, right, collation_, places);
    return result_.fill(ValueTag::Boolean, places, [&](size_t place) -> int64_t {
      const bool is_same = equal.is_null(place) ? left.is_null(place) && right.is_null(place)
                                                : equal.elements<int64_t>()[place] != 0;
      return is_same == negated_;
    });
  }

  const Node left_, right_;
  const bool negated_;
  const Collation collation_;
  OperatorLoops loops_;
  OperandBuffer result_;
};

class Cast final : public OverOperand {
 public:
  Cast(const CastExpr& expr, const RowEvaluator& evaluate)
      : OverOperand(*expr.operand, evaluate), target_(expr.data_type) {}

 private:
  Operand compute(const Places& places) override {
    return loops_.cast(operand_->evaluate(places), target_, places);
  }

  const DataType target_;
};

class Between final : public OverOperand {
 public:
  Between(const BetweenExpr& expr, const RowEvaluator& evaluate)
      : OverOperand(*expr.operand, evaluate),
        low_(*expr.operand, BinOp::GtEq, *expr.low, expr.low_collation, evaluate),
        high_(*expr.operand, BinOp::LtEq, *expr.high, expr.high_collation, evaluate),
        negated_(expr.negated),
        negation_(evaluate.context) {}

  bool cannot_fail(const Batch& batch) override {
    return operand_->cannot_fail(batch) && low_.node->cannot_fail(batch) && high_.node->cannot_fail(batch);
  }

 private:
  struct Bound {
    Bound(const Expr& operand, BinOp op, const Expr& bound, ResolvedCollation resolved,
          const RowEvaluator& evaluate)
        : node(make_batch_expr(bound, evaluate)),
          op(op),
          collation(resolve_comparison_collation(resolved, operand, bound, evaluate.scope)),
          loops(evaluate.context) {}

    Operand test(const Operand& value, const Places& places) {
      return loops.binary(value, op, node->evaluate(places), collation, places);
    }

    Node node;
    BinOp op;
    Collation collation;
    OperatorLoops loops;
  };

  Operand compute(const Places& places) override {
    const Operand value = operand_->evaluate(places);
    const Operand between = loops_.binary(low_.test(value, places), BinOp::And, high_.test(value, places),
                                          Collation::Binary, places);
    return negated_ ? negation_.unary(UnOp::Not, between, places) : between;
  }

  Bound low_, high_;
  const bool negated_;
  OperatorLoops negation_;
};

class Like final : public OverOperand {
 public:
  Like(const LikeExpr& expr, const RowEvaluator& evaluate)
      : OverOperand(*expr.operand, evaluate),
        pattern_(make_batch_expr(*expr.pattern, evaluate)),
        escape_(expr.escape ? make_batch_expr(*expr.escape, evaluate) : nullptr),
        negated_(expr.negated) {}

  bool cannot_fail(const Batch& batch) override {
    const auto* input = dynamic_cast<const Input*>(operand_.get());
    const auto* pattern = dynamic_cast<const Constant*>(pattern_.get());
    const Column* const texts = input != nullptr ? input->find(batch) : nullptr;
    if (texts == nullptr || !Operand{*texts}.has(ValueTag::Text) || pattern == nullptr || escape_)
      return false;
    LikePattern::of(pattern->value(), nullptr);  // if it fails, then for all texts
    return true;
  }

 private:
  Operand compute(const Places& places) override {
    const Operand text = operand_->evaluate(places), pattern = pattern_->evaluate(places);
    const Operand escape = escape_ ? escape_->evaluate(places) : Operand();
    return loops_.like(text, pattern, escape_ ? &escape : nullptr, negated_, places);
  }

  const Node pattern_, escape_;
  const bool negated_;
};

class InSet final : public OverOperand {
 public:
  InSet(const InSetExpr& expr, const RowEvaluator& evaluate)
      : OverOperand(*expr.operand, evaluate), set_(expr), collation_(set_collation(expr, evaluate.scope)) {}

  bool cannot_fail(const Batch& batch) override { return operand_->cannot_fail(batch); }

 private:
  Operand compute(const Places& places) override {
    return loops_.in_set(operand_->evaluate(places), set_, collation_, places);
  }

  const InSetExpr& set_;
  const Collation collation_;
};

// ANY or ALL over a constant array: an OR or an AND of comparisons.
class Quantified final : public EachRow {
 public:
  Quantified(const Expr& expr, const Expr& array, const RowEvaluator& evaluate)
      : EachRow(expr, evaluate),
        node_(*expr.as<QuantifiedExpr>()),
        left_(make_batch_expr(*node_.left, evaluate)),
        array_(array, evaluate),
        collation_(resolve_comparison_collation(*node_.left, array, evaluate.scope)),
        comparison_(evaluate.context),
        combination_(evaluate.context) {}

 private:
  Operand compute(const Places& places) override {
    const Value array = array_.value();
    if (array.tag() != ValueTag::Array || !is_comparison(node_.op)) return EachRow::compute(places);
    const Operand left = left_->evaluate(places);
    const bool is_all = node_.quantifier == Quantifier::All;
    Operand result = truth(is_all);
    for (const Value& element : array.as_array()) {
      const Operand holds = comparison_.binary(left, node_.op, element_.scalar(element), collation_, places);
      const OperandPiece all{
          combination_.binary(result, is_all ? BinOp::And : BinOp::Or, holds, collation_, places),
          places.list};
      result = so_far_.join({&all, 1}, places);
    }
    return result;
  }

  const QuantifiedExpr& node_;
  const Node left_;
  const Constant array_;
  const Collation collation_;
  OperatorLoops comparison_, combination_;
  OperandBuffer element_, so_far_;
};

// Puts a result together of pieces, for nodes that evaluate their operands only for the rows that are still
// open.
class Pieces {
 public:
  void start(const Places& places) {
    open_.assign(places.begin(), places.end());
    closed_.clear();
    closed_.reserve(open_.size());
    pieces_.clear();
  }

  std::span<const uint16_t> open() const { return open_; }

  // Both give the places that they close.
  template <class Test>
  std::span<const uint16_t> close_where(Test test) {
    const size_t first = closed_.size();
    std::erase_if(open_, [&](uint16_t place) {
      if (!test(place)) return false;
      closed_.push_back(place);
      return true;
    });
    return std::span(closed_).subspan(first);
  }
  std::span<const uint16_t> close_where_true(const Operand& condition) {
    const size_t first = closed_.size();
    closed_.insert(closed_.end(), open_.begin(), open_.end());
    closed_.resize(first + keep_true_places(condition, std::span(closed_).subspan(first)));
    const auto closed = std::span(closed_).subspan(first);
    remove_from_open(closed);
    return closed;
  }

  void add(const Operand& operand, std::span<const uint16_t> places) {
    if (!places.empty()) pieces_.push_back({operand, places});
  }
  Operand join(const Places& places) { return result_.join(pieces_, places); }

 private:
  // Without a jump that depends on the data.
  void remove_from_open(std::span<const uint16_t> places) {
    size_t kept = 0, removed = 0;
    for (const uint16_t place : open_) {
      const bool goes = removed < places.size() && places[removed] == place;
      open_[kept] = place;
      kept += !goes;
      removed += goes;
    }
    open_.resize(kept);
  }

  PlaceList open_;
  PlaceList closed_;  // never moves while pieces point into it
  std::vector<OperandPiece> pieces_;
  OperandBuffer result_;
};

// An expression that IN or CASE compares with its operand.
struct Candidate {
  Candidate(const Expr* operand, const Expr& expr, const RowEvaluator& evaluate)
      : node(make_batch_expr(expr, evaluate)),
        collation(operand ? resolve_comparison_collation(*operand, expr, evaluate.scope)
                          : Collation::Binary) {}

  Node node;
  Collation collation;
};

class InList final : public OverOperand {
 public:
  InList(const InListExpr& expr, const RowEvaluator& evaluate)
      : OverOperand(*expr.operand, evaluate), negated_(expr.negated) {
    for (const Expr& member : expr.list) members_.emplace_back(&*expr.operand, member, evaluate);
  }

  bool cannot_fail(const Batch& batch) override {
    return operand_->cannot_fail(batch) &&
           std::ranges::all_of(members_, [&](Candidate& member) { return member.node->cannot_fail(batch); });
  }

 private:
  Operand compute(const Places& places) override {
    const Operand value = operand_->evaluate(places);
    pieces_.start(places);
    if (!members_.empty())
      pieces_.add({}, pieces_.close_where([&](size_t place) { return value.is_null(place); }));
    met_null_.assign(places.batch.size, false);
    for (const Candidate& member : members_) {
      const Places open{places.batch, pieces_.open()};
      if (open.list.empty()) break;
      const Operand equal =
          loops_.binary(value, BinOp::Eq, member.node->evaluate(open), member.collation, open);
      if (equal.may_have_nulls())
        for (const size_t place : open) met_null_[place] |= equal.is_null(place);
      pieces_.add(truth(!negated_), pieces_.close_where_true(equal));
    }
    pieces_.add({}, pieces_.close_where([&](size_t place) { return met_null_[place]; }));
    pieces_.add(truth(negated_), pieces_.open());
    return pieces_.join(places);
  }

  std::vector<Candidate> members_;
  const bool negated_;
  std::vector<uint8_t> met_null_;  // by places
  Pieces pieces_;
};

class Case final : public BatchExpr {
 public:
  Case(const CaseExpr& expr, const RowEvaluator& evaluate)
      : subject_(expr.operand ? make_batch_expr(*expr.operand, evaluate) : nullptr),
        otherwise_(expr.else_result ? make_batch_expr(*expr.else_result, evaluate) : nullptr),
        loops_(evaluate.context) {
    for (const auto& [condition, result] : expr.branches)
      branches_.push_back({Candidate(expr.operand ? &*expr.operand : nullptr, condition, evaluate),
                           make_batch_expr(result, evaluate)});
  }

  // A WHERE that guards what may fail: CASE WHEN a > 0 THEN 10 / a > 1 END.
  size_t keep_true(const Batch& batch, std::span<uint16_t> places) override {
    check_stack();
    if (subject_ || otherwise_ || branches_.size() != 1) return BatchExpr::keep_true(batch, places);
    const auto& [condition, result] = branches_.front();
    const size_t kept = condition.node->keep_true(batch, places);
    return kept == 0 ? 0 : result->keep_true(batch, places.first(kept));
  }

 private:
  struct Branch {
    Candidate condition;
    Node result;
  };

  Operand compute(const Places& places) override {
    const Operand subject = subject_ ? subject_->evaluate(places) : Operand();
    pieces_.start(places);
    for (const auto& [condition, result] : branches_) {
      const Places open{places.batch, pieces_.open()};
      if (open.list.empty()) break;
      Operand chosen = condition.node->evaluate(open);
      if (subject_) chosen = loops_.binary(subject, BinOp::Eq, chosen, condition.collation, open);
      add_piece(result.get(), {places.batch, pieces_.close_where_true(chosen)});
    }
    add_piece(otherwise_.get(), {places.batch, pieces_.open()});
    return pieces_.join(places);
  }

  void add_piece(BatchExpr* result, const Places& places) {
    if (!places.list.empty()) pieces_.add(result ? result->evaluate(places) : Operand(), places.list);
  }

  const Node subject_, otherwise_;  // may be null
  std::vector<Branch> branches_;
  OperatorLoops loops_;
  Pieces pieces_;
};

class AllOf final : public BatchExpr {
 public:
  AllOf(const AllOfExpr& expr, const RowEvaluator& evaluate)
      : context_(evaluate.context),
        is_attempt_(expr.is_attempt),
        may_give_up_(expr.may_give_up),
        was_tried_(expr.was_tried) {
    for (const Expr& condition : expr.conditions) conditions_.push_back(make_batch_expr(condition, evaluate));
  }

  bool cannot_fail(const Batch& batch) override {
    check_stack();
    return is_attempt_ || std::ranges::all_of(conditions_, [&](const Node& condition) {
             return condition->cannot_fail(batch);
           });
  }

  // A condition that fails changes places with those behind it, and sees what they leave.
  size_t keep_true(const Batch& batch, std::span<uint16_t> places) override {
    check_stack();
    if (is_needless()) return places.size();
    tried_ += places.size();
    failed_.clear();
    size_t waiting = conditions_.size();
    for (size_t next = 0; next < waiting && !places.empty();) {
      asked_.assign(places.begin(), places.end());
      try {
        places = places.first(conditions_[next]->keep_true(batch, places));
        ++next;
      } catch (const SqlError&) {
        std::ranges::copy(asked_, places.begin());
        std::rotate(conditions_.begin() + next, conditions_.begin() + next + 1, conditions_.end());
        --waiting;
      }
    }
    for (; waiting < conditions_.size(); ++waiting) {
      const auto is_false = [&](uint16_t place) { return !keeps(*conditions_[waiting], batch, place); };
      places = places.first(std::ranges::remove_if(places, is_false).begin() - places.begin());
    }
    const auto is_left = [&](uint16_t place) { return std::ranges::binary_search(places, place); };
    if (!is_attempt_ && std::ranges::any_of(failed_, is_left)) std::rethrow_exception(failure_);
    return places.size();
  }

 private:
  // Whether an attempt has decided, or decides too little: a failure takes as long as some hundred rows, and
  // leaves out none.
  bool is_needless() const noexcept {
    return (was_tried_ && !context_.may_have_passed_failure()) ||
           (may_give_up_ && failures_ > std::max<uint64_t>(200, tried_ / 8));
  }

  // Also where the condition fails.
  bool keeps(BatchExpr& condition, const Batch& batch, uint16_t place) {
    if (is_needless()) return true;
    try {
      return condition.keep_true(batch, {&place, 1}) > 0;
    } catch (const SqlError&) {
      failure_ = std::current_exception();
      failed_.push_back(place);
      ++failures_;
      if (is_attempt_) context_.note_passed_failure();
      return true;
    }
  }

  Operand compute(const Places& places) override {
    true_.assign(places.list.begin(), places.list.end());
    true_.resize(keep_true(places.batch, true_));
    pieces_.start(places);
    pieces_.add(truth(true),
                pieces_.close_where([&](size_t place) { return std::ranges::binary_search(true_, place); }));
    pieces_.add(truth(false), pieces_.open());
    return pieces_.join(places);
  }

  const StatementContext& context_;
  const bool is_attempt_, may_give_up_, was_tried_;
  std::vector<Node> conditions_;
  uint64_t tried_ = 0, failures_ = 0;
  std::exception_ptr failure_;  // the last one
  PlaceList failed_, asked_, true_;
  Pieces pieces_;
};

class Coalesce final : public BatchExpr {
 public:
  Coalesce(const CoalesceExpr& expr, const RowEvaluator& evaluate) {
    for (const Expr& operand : expr.operands) operands_.push_back(make_batch_expr(operand, evaluate));
  }

 private:
  Operand compute(const Places& places) override {
    pieces_.start(places);
    for (const Node& operand : operands_) {
      if (pieces_.open().empty()) break;
      const Operand value = operand->evaluate({places.batch, pieces_.open()});
      if (!value.may_have_nulls() && pieces_.open().size() == places.list.size()) return value;
      pieces_.add(value, pieces_.close_where([&](size_t place) { return !value.is_null(place); }));
    }
    pieces_.add({}, pieces_.open());
    return pieces_.join(places);
  }

  std::vector<Node> operands_;
  Pieces pieces_;
};

// A function that gets the values of columns and constants.
class Call final : public BatchExpr {
 public:
  Call(const FunctionCall& call, const ScalarFunction& function, const RowEvaluator& evaluate)
      : call_(call), function_(function), context_{evaluate.context, evaluate.scope, {}} {
    for (const Expr& argument : call.args) nodes_.push_back(make_batch_expr(argument, evaluate));
    operands_.resize(nodes_.size());
    arguments_.resize(nodes_.size());
  }

 private:
  Operand compute(const Places& places) override {
    varying_.clear();
    for (size_t i = 0; i < nodes_.size(); ++i) {
      operands_[i] = nodes_[i]->evaluate(places);
      if (operands_[i].is_scalar())
        arguments_[i] = operands_[i].at(0);
      else
        varying_.push_back(i);
    }
    return result_.fill_with_values(places, context_.statement.cancel, [&](size_t place) {
      for (const size_t i : varying_) arguments_[i] = operands_[i].at(place);
      return call_with_values(function_, call_, arguments_, context_);
    });
  }

  const FunctionCall& call_;
  const ScalarFunction& function_;
  const EvalContext context_;
  std::vector<Node> nodes_;
  std::vector<Operand> operands_;
  std::vector<size_t> varying_;  // arguments that have a value for each row
  Row arguments_;
  OperandBuffer result_;
};

// AND and OR are left out: in a long chain, each would ask all that are below it.
bool is_constant(const Expr& expr, const RowEvaluator& evaluate) {
  const auto* binary = expr.as<BinaryExpr>();
  if (binary != nullptr && (binary->op == BinOp::And || binary->op == BinOp::Or)) return false;
  return stands_still(expr, SuppliedRows::of(evaluate.context));
}

// Whether it need not be worked out, which for all rows of a batch might take much memory.
bool is_at_hand(const Expr& expr) {
  return !any_child(expr, [](const Expr&) { return true; });
}

// Null for a kind of node that has no loop.
Node make_loop(const Expr& expr, const RowEvaluator& evaluate) {
  if (const auto* node = expr.as<BinaryExpr>()) return std::make_unique<Binary>(*node, evaluate);
  if (const auto* node = expr.as<UnaryExpr>()) return std::make_unique<Unary>(*node, evaluate);
  if (const auto* node = expr.as<IsNullExpr>()) return std::make_unique<NullTest>(*node, evaluate);
  if (const auto* node = expr.as<IsNotNullExpr>()) return std::make_unique<NullTest>(*node, evaluate);
  if (const auto* node = expr.as<IsDistinctFromExpr>())
    return std::make_unique<DistinctTest>(*node, evaluate);
  if (const auto* node = expr.as<CastExpr>()) return std::make_unique<Cast>(*node, evaluate);
  if (const auto* node = expr.as<BetweenExpr>()) return std::make_unique<Between>(*node, evaluate);
  if (const auto* node = expr.as<LikeExpr>()) return std::make_unique<Like>(*node, evaluate);
  if (const auto* node = expr.as<InSetExpr>()) return std::make_unique<InSet>(*node, evaluate);
  if (const auto* node = expr.as<InListExpr>()) return std::make_unique<InList>(*node, evaluate);
  if (const auto* node = expr.as<CaseExpr>()) return std::make_unique<Case>(*node, evaluate);
  if (const auto* node = expr.as<CoalesceExpr>()) return std::make_unique<Coalesce>(*node, evaluate);
  if (const auto* node = expr.as<AllOfExpr>()) return std::make_unique<AllOf>(*node, evaluate);
  if (const auto* node = expr.as<FunctionExpr>())
    if (const auto* function = find_scalar_function(*node->call);
        function != nullptr && !evaluates_its_arguments(*function) &&
        std::ranges::all_of(node->call->args, is_at_hand))
      return std::make_unique<Call>(*node->call, *function, evaluate);
  if (const auto* node = expr.as<CollateExpr>()) return make_batch_expr(*node->operand, evaluate);
  if (const auto* node = expr.as<QuantifiedExpr>())
    if (const auto* array = std::get_if<Box<Expr>>(&node->right); array && is_constant(**array, evaluate))
      return std::make_unique<Quantified>(expr, **array, evaluate);
  return nullptr;
}

}  // namespace

Operand BatchExpr::evaluate(const Places& places) {
  check_stack();
  return compute(places);
}

size_t BatchExpr::keep_true(const Batch& batch, std::span<uint16_t> places) {
  return keep_true_places(evaluate({batch, places}), places);
}

std::unique_ptr<BatchExpr> make_batch_expr(const Expr& expr, const RowEvaluator& evaluate) {
  check_stack();
  if (plain_column(expr)) return std::make_unique<Input>(expr, evaluate);
  if (is_constant(expr, evaluate)) return std::make_unique<Constant>(expr, evaluate);
  if (Node loop = make_loop(expr, evaluate)) return loop;
  return std::make_unique<EachRow>(expr, evaluate);
}

}  // namespace vorlane
