#include "sql/eval/loops/operator_loops.h"

#include <algorithm>
#include <bitset>
#include <optional>

#include "base/scratch.h"
#include "sql/datetime/arithmetic.h"
#include "sql/eval/cast.h"
#include "sql/eval/comparison.h"
#include "sql/eval/eval.h"
#include "sql/eval/kernels.h"
#include "sql/eval/like.h"
#include "sql/eval/membership.h"
#include "sql/eval/operators.h"
#include "sql/json/compare.h"
#include "sql/json/contains.h"
#include "sql/json/document.h"
#include "sql/json/jsonb_node.h"
#include "sql/value/compare.h"
#include "sql/value/number_text.h"
#include "sql/value/value_set.h"

namespace vorlane {
namespace {

// Nothing: these operands have no loop, or it would fail.
using Attempt = std::optional<Operand>;

using Integers = Operand::Elements<int64_t>;

bool has_numbers(const Operand& operand) {
  return operand.has(ValueTag::Integer) || operand.has(ValueTag::Real);
}
bool has_truths(const Operand& operand) {
  return operand.has(ValueTag::Boolean) || operand.has(ValueTag::Integer);
}

// BLOBs or JSONB documents that lie where they are stored, and one value of their type.
Attempt test_bytes(const Operand& stored, BinOp op, const Operand& constant, const Places& places,
                   OperandBuffer& result, const CancelFlag* cancel) {
  const bool tests_containment = op == BinOp::JsonContains && stored.has(ValueTag::Jsonb);
  const bool compares = is_comparison(op) && (stored.has(ValueTag::Blob) || stored.has(ValueTag::Jsonb));
  const bool orders_documents = stored.has(ValueTag::Jsonb) && asks_for_order(op);
  if ((!tests_containment && !compares) || !constant.is_scalar()) return std::nullopt;
  const Value value = constant.at(0);
  if (value.tag() != stored.column.type) return std::nullopt;
  result.fill(ValueTag::Boolean, places, [&, other = value.as_bytes()](size_t place) -> int64_t {
    const std::string_view bytes = stored.column.texts()[place];
    if (compares)
      return ordering_satisfies(op, orders_documents ? compare_jsonb(bytes, other) : bytes <=> other);
    return !stored.is_null(place) && jsonb_contains(bytes, other, cancel);
  });
  return result.add_nulls_of(stored);
}

// The same member of JSONB documents that lie where they are stored, as text.
Attempt get_member_texts(const Operand& stored, BinOp op, const Operand& constant, const Places& places,
                         OperandBuffer& result, const CancelFlag* cancel) {
  if (op != BinOp::JsonGetText || !stored.has(ValueTag::Jsonb) || !constant.is_scalar() ||
      !constant.has(ValueTag::Text))
    return std::nullopt;
  return result.fill_with_values(places, cancel, [&, key = constant.column.texts()[0]](size_t place) {
    if (stored.is_null(place)) return Value();
    const auto found = JsonPart(read_jsonb_node(stored.column.texts()[place])).member(key, cancel);
    return found ? found->to_text(cancel) : Value();
  });
}

// One binary operator over two operands.
class BinaryLoop {
 public:
  BinaryLoop(const Operand& left, const Operand& right, const Places& places, OperandBuffer& result)
      : left_(left), right_(right), places_(places), result_(result) {}

  Attempt run(BinOp op, Collation collation) {
    if (op == BinOp::And || op == BinOp::Or) return combine(op == BinOp::Or);
    if (left_.is_all_null() || right_.is_all_null()) return Operand();
    switch (op) {
      case BinOp::Add:
        return calculate<Addition>();
      case BinOp::Sub:
        return calculate<Subtraction>();
      case BinOp::Mul:
        return calculate<Multiplication>();
      case BinOp::Div:
        return calculate<Division>();
      case BinOp::Mod:
        return calculate<Remainder>();
      case BinOp::Eq:
        return compare<BinOp::Eq>(collation);
      case BinOp::NotEq:
        return compare<BinOp::NotEq>(collation);
      case BinOp::Lt:
        return compare<BinOp::Lt>(collation);
      case BinOp::LtEq:
        return compare<BinOp::LtEq>(collation);
      case BinOp::Gt:
      case BinOp::GtEq:
        return BinaryLoop(right_, left_, places_, result_).run(mirrored(op), collation);
      default:
        return std::nullopt;
    }
  }

 private:
  // The result is `element(a, b, place)`, and NULL where an operand is.
  template <class A, class B, class Element>
  Operand fill(ValueTag type, Element element) {
    result_.fill(type, places_, [element, a = left_.elements<A>(), b = right_.elements<B>()](size_t place) {
      return element(a[place], b[place], place);
    });
    result_.add_nulls_of(left_);
    return result_.add_nulls_of(right_);
  }

  // For numbers of which at least one is REAL: `element` takes two doubles.
  template <class Element>
  Operand fill_from_reals(ValueTag type, Element element) {
    if (left_.has(ValueTag::Integer)) return fill<int64_t, double>(type, element);
    if (right_.has(ValueTag::Integer)) return fill<double, int64_t>(type, element);
    return fill<double, double>(type, element);
  }

  template <class Operation>
  Attempt calculate() {
    if (!has_numbers(left_) || !has_numbers(right_)) return std::nullopt;
    bool fails = false;
    const auto fail_at = [&](size_t place) { fails |= !left_.is_null(place) && !right_.is_null(place); };
    const auto of_integers = [&](int64_t a, int64_t b, size_t place) {
      int64_t result = 0;
      if ((Operation::kDivides && b == 0) || Operation::overflows(a, b, result)) [[unlikely]]
        fail_at(place);
      return result;
    };
    const auto of_reals = [&](double a, double b, size_t place) {
      if (Operation::kDivides && b == 0) [[unlikely]]
        fail_at(place);
      return Operation::apply(a, b);
    };
    const Operand result = left_.has(ValueTag::Integer) && right_.has(ValueTag::Integer)
                               ? fill<int64_t, int64_t>(ValueTag::Integer, of_integers)
                               : fill_from_reals(ValueTag::Real, of_reals);
    return fails ? Attempt() : result;
  }

  template <BinOp kOp>
  Attempt compare(Collation collation) {
    if ((left_.column.form == Column::Numbers && right_.has(left_.column.type)) ||
        (has_truths(left_) && has_truths(right_)))
      return fill<int64_t, int64_t>(ValueTag::Boolean, [](int64_t a, int64_t b, size_t) -> int64_t {
        return number_comparison_holds<kOp>(a, b);
      });
    if (has_numbers(left_) && has_numbers(right_))
      return fill_from_reals(ValueTag::Boolean, [](double a, double b, size_t) -> int64_t {
        return number_comparison_holds<kOp>(a, b);
      });
    if (!left_.has(ValueTag::Text) || !right_.has(ValueTag::Text)) return std::nullopt;
    using View = std::string_view;
    return fill<View, View>(ValueTag::Boolean, [collation](View a, View b, size_t) -> int64_t {
      if (collation != Collation::Binary)
        return ordering_satisfies(kOp, compare_text_collated(collation, a, b));
      if (kOp == BinOp::Eq || kOp == BinOp::NotEq) return (a == b) == (kOp == BinOp::Eq);
      return ordering_satisfies(kOp, a <=> b);
    });
  }

  // The array has 0 for NULL, and a result that is not true stays so whatever a NULL makes of it.
  Attempt combine(bool decisive) {
    if (!is_logical(left_) || !is_logical(right_)) return std::nullopt;
    const Integers a = truths(left_), b = truths(right_);
    const int64_t needed = decisive ? 1 : 2;
    const Operand result = result_.fill(ValueTag::Boolean, places_, [=](size_t place) -> int64_t {
      return (a[place] != 0) + (b[place] != 0) >= needed;
    });
    if (!left_.may_have_nulls() && !right_.may_have_nulls()) return result;
    return result_.add_nulls_where(places_, [&](size_t place) {
      return !combine_truths(left_.is_null(place) ? Truth() : a[place] != 0,
                             right_.is_null(place) ? Truth() : b[place] != 0, decisive);
    });
  }

  static bool is_logical(const Operand& operand) { return has_truths(operand) || operand.is_all_null(); }
  static Integers truths(const Operand& operand) {
    static constexpr int64_t kZero = 0;
    return operand.is_all_null() ? Integers{&kZero, 0} : operand.elements<int64_t>();
  }

  const Operand& left_;
  const Operand& right_;
  const Places& places_;
  OperandBuffer& result_;
};

// The result is `element(x)`, and NULL where the operand is.
template <class T, class Element>
Operand map_elements(const Operand& operand, ValueTag type, const Places& places, OperandBuffer& result,
                     Element element) {
  result.fill(type, places, [&, x = operand.elements<T>()](size_t place) { return element(x[place]); });
  return result.add_nulls_of(operand);
}

template <class Test>
size_t keep_places(std::span<uint16_t> places, Test test) {
  size_t kept = 0;
  for (const uint16_t place : places) {
    places[kept] = place;
    kept += test(place);
  }
  return kept;
}

// IN over an array; `is_member` takes a place.
template <class Test>
Operand test_members(const Operand& operand, const InSetExpr& set, const Places& places,
                     OperandBuffer& result, Test is_member) {
  const bool negated = set.negated;
  result.fill(ValueTag::Boolean, places,
              [=](size_t place) -> int64_t { return is_member(place) != negated; });
  const Operand found = result.add_nulls_of(operand);
  if (!set.has_null) return found;
  return result.add_nulls_where(places,
                                [&](size_t place) { return found.column.numbers()[place] == negated; });
}

// The places at which a table has the value of a column. Only those are looked up that are worth it.
template <class Test>
std::bitset<kBatchSize> find_members(const KeyTable& table, const Column& column, const Places& places,
                                     Test is_worth_it) {
  Scratch<Batch> keys;
  keys->size = places.batch.size;
  keys->columns.assign(1, column);
  keys->rows.assign(places.begin(), places.end());
  keys->rows.resize(keep_places(keys->rows, is_worth_it));
  Scratch<std::vector<uint32_t>> numbers;
  table.find(*keys, *numbers);
  std::bitset<kBatchSize> found;
  for (size_t i = 0; i < numbers->size(); ++i) found[keys->rows[i]] = (*numbers)[i] != kNoRow;
  return found;
}

// A constant that a comparison would convert for each of these dates or times, such as a text, converted
// once.
std::optional<int64_t> as_time_like(const Operand& constant, const Operand& times) {
  const bool is_converted = constant.has(ValueTag::Text) || constant.has(ValueTag::Integer);
  const bool has_times =
      times.has(ValueTag::Date) || times.has(ValueTag::Time) || times.has(ValueTag::Timestamp);
  if (!constant.is_scalar() || !is_converted || !has_times) return std::nullopt;
  const std::optional<Value> converted = coerce_to(constant.at(0), times.column.type);
  return converted ? std::optional(converted->as_integer()) : std::nullopt;
}

}  // namespace

Operand OperatorLoops::binary(const Operand& left, BinOp op, const Operand& right, Collation collation,
                              const Places& places) {
  poll_cancel(context_.cancel);
  if (is_comparison(op)) {
    if (left.is_scalar() && !right.is_scalar()) return binary(right, mirrored(op), left, collation, places);
    if (const std::optional<int64_t> time = as_time_like(right, left))
      return binary(left, op, {{Column::Numbers, left.column.type, &*time}, 0}, collation, places);
  }
  if (const Attempt result = test_bytes(left, op, right, places, result_, context_.cancel)) return *result;
  if (const Attempt texts = get_member_texts(left, op, right, places, result_, context_.cancel))
    return *texts;
  if (const Attempt result = BinaryLoop(left, right, places, result_).run(op, collation)) return *result;
  return result_.fill_with_values(places, context_.cancel, [&](size_t place) {
    return eval_binary_collated(left.at(place), op, right.at(place), collation, context_);
  });
}

Operand OperatorLoops::unary(UnOp op, const Operand& operand, const Places& places) {
  if (op == UnOp::Not && has_truths(operand))
    return map_elements<int64_t>(operand, ValueTag::Boolean, places, result_,
                                 [](int64_t x) -> int64_t { return x == 0; });
  if (op == UnOp::Neg && operand.has(ValueTag::Real))
    return map_elements<double>(operand, ValueTag::Real, places, result_, [](double x) { return -x; });
  if (op == UnOp::Neg && operand.has(ValueTag::Integer)) {
    bool fails = false;
    const Operand negated =
        map_elements<int64_t>(operand, ValueTag::Integer, places, result_, [&](int64_t x) {
          fails |= Subtraction::overflows(0, x, x);
          return x;
        });
    if (!fails) return negated;
  }
  return result_.fill_with_values(places, context_.cancel,
                                  [&](size_t place) { return eval_unary_op(op, operand.at(place)); });
}

Operand OperatorLoops::is_null(const Operand& operand, bool negated, const Places& places) {
  return result_.fill(ValueTag::Boolean, places, [operand, negated](size_t place) -> int64_t {
    return operand.is_null(place) != negated;
  });
}

Operand OperatorLoops::cast(const Operand& operand, DataType target, const Places& places) {
  if (has_numbers(operand) && operand.has(target.tag)) return operand;
  if (target.tag == ValueTag::Real && has_truths(operand))
    return map_elements<int64_t>(operand, target.tag, places, result_,
                                 [](int64_t x) { return static_cast<double>(x); });
  if (target.tag == ValueTag::Integer && operand.has(ValueTag::Real))
    return map_elements<double>(operand, target.tag, places, result_, saturating_integer);
  if ((target.tag == ValueTag::Integer || target.tag == ValueTag::Boolean) && has_truths(operand))
    return map_elements<int64_t>(operand, target.tag, places, result_,
                                 [](int64_t x) -> int64_t { return x != 0; });
  if (target.tag == ValueTag::Date && operand.has(ValueTag::Timestamp))
    return map_elements<int64_t>(operand, target.tag, places, result_,
                                 [](int64_t x) -> int64_t { return timestamp_to_date(x); });
  return result_.fill_with_values(places, context_.cancel, [&](size_t place) {
    return eval_cast(operand.at(place), target, context_.cancel);
  });
}

Operand OperatorLoops::like(const Operand& text, const Operand& pattern, const Operand* escape, bool negated,
                            const Places& places) {
  Value escape_value;
  const auto escape_at = [&](size_t place) { return escape ? &(escape_value = escape->at(place)) : nullptr; };
  if (text.has(ValueTag::Text) && pattern.is_scalar() && (escape == nullptr || escape->is_scalar())) {
    const Value pattern_value = pattern.at(0);
    const std::optional<LikePattern> checked = LikePattern::of(pattern_value, escape_at(0));
    if (!checked) return {};
    CancelTicker ticker(context_.cancel);
    return map_elements<std::string_view>(
        text, ValueTag::Boolean, places, result_,
        [&](std::string_view x) -> int64_t { return checked->matches(x, ticker) != negated; });
  }
  return result_.fill_with_values(places, context_.cancel, [&](size_t place) {
    return eval_like(text.at(place), pattern.at(place), escape_at(place), negated, context_.cancel);
  });
}

Operand OperatorLoops::in_set(const Operand& operand, const InSetExpr& set, Collation collation,
                              const Places& places) {
  const Column& column = operand.column;
  const ValueSet& values = *set.values;
  if (operand.is_scalar() || column.form != form_of(column.type) || column.form >= Column::Values ||
      values.size() == 0 || must_scan(column.type, set))
    return result_.fill_with_values(places, context_.cancel, [&](size_t place) {
      return look_up_in_set(operand.at(place), set, collation, context_.cancel);
    });

  const auto* const bits = operand.has(ValueTag::Integer) ? values.integer_bits(context_.cancel) : nullptr;
  const auto has_bit = [bits, numbers = column.numbers()](size_t place) { return bits->has(numbers[place]); };
  if (bits != nullptr && bits->is_exact()) return test_members(operand, set, places, result_, has_bit);
  const KeyTable& table =
      operand.has(ValueTag::Text) ? values.table(collation, context_.cancel) : values.table();
  const auto found =
      find_members(table, column, places, [&](size_t place) { return !bits || has_bit(place); });
  return test_members(operand, set, places, result_, [&found](size_t place) { return found[place]; });
}

size_t keep_true_places(const Operand& operand, std::span<uint16_t> places) {
  if (!has_truths(operand))
    return keep_places(places, [&](size_t place) { return is_true(operand.at(place)); });
  return keep_places(places,
                     [truths = operand.elements<int64_t>()](size_t place) { return truths[place] != 0; });
}

}  // namespace vorlane
