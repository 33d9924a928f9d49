#include <algorithm>

#include "sql/value/check_stack.h"
#include "sql_json_path/context.h"
#include "sql_json_path/numeric.h"

namespace vorlane {
namespace {

using Fault = JsonPathEvalError;

Truth to_truth(bool value) { return value ? Truth::True : Truth::False; }

Truth compare(PathComparison op, std::strong_ordering order) {
  switch (op) {
    case PathComparison::Equal:
      return to_truth(order == 0);
    case PathComparison::NotEqual:
      return to_truth(order != 0);
    case PathComparison::Less:
      return to_truth(order < 0);
    case PathComparison::LessOrEqual:
      return to_truth(order <= 0);
    case PathComparison::Greater:
      return to_truth(order > 0);
    case PathComparison::GreaterOrEqual:
      return to_truth(order >= 0);
  }
  return Truth::Unknown;
}

// Whether something holds for any of several items. Strict mode gives up at the first that leaves it unknown,
// also when it held before.
class AnyItem {
 public:
  explicit AnyItem(bool strict) : strict_(strict) {}

  // True when the items that follow change nothing any more.
  bool settles(Truth truth) {
    const bool gives_up = strict_ && truth == Truth::Unknown;
    result_ = gives_up ? truth : std::max(result_, truth);
    return gives_up || (!strict_ && truth == Truth::True);
  }
  Truth result() const { return result_; }

 private:
  bool strict_;
  Truth result_ = Truth::False;
};

// Evaluates one node of a tree: one function for each kind.
struct PredicateEvaluator {
  const PathEvalContext& context;

  std::optional<Truth> operator()(const ComparePredicate& comparison) const {
    PathSequence left(context.shared.memory), right(context.shared.memory);
    if (!eval_operand(*comparison.left, left) || !eval_operand(*comparison.right, right))
      return after_error();
    AnyItem any(context.shared.strict);
    for (const PathItem& a : left) {
      for (const PathItem& b : right) {
        context.tick();
        const auto truth = compare_items(comparison.op, a, b);
        if (!truth) return std::nullopt;
        if (any.settles(*truth)) return any.result();
      }
    }
    return any.result();
  }

  std::optional<Truth> operator()(const ExistsPredicate& exists) const {
    PathSequence items(context.shared.memory);
    PathEvalContext inside = context;
    inside.first_only = true;
    if (!eval_path_expr(inside, *exists.operand, items)) return after_error();
    return to_truth(!items.empty());
  }

  // Both sides are always evaluated: an error of the second one counts whatever the first one is.
  std::optional<Truth> operator()(const AndPredicate& both) const {
    const auto left = eval_path_predicate(context, *both.left);
    const auto right = left ? eval_path_predicate(context, *both.right) : std::nullopt;
    return right ? std::optional(std::min(*left, *right)) : std::nullopt;
  }

  std::optional<Truth> operator()(const OrPredicate& either) const {
    const auto left = eval_path_predicate(context, *either.left);
    const auto right = left ? eval_path_predicate(context, *either.right) : std::nullopt;
    return right ? std::optional(std::max(*left, *right)) : std::nullopt;
  }

  std::optional<Truth> operator()(const NotPredicate& negation) const {
    const auto truth = eval_path_predicate(context, *negation.operand);
    if (!truth || *truth == Truth::Unknown) return truth;
    return to_truth(*truth == Truth::False);
  }

  std::optional<Truth> operator()(const IsUnknownPredicate& test) const {
    const auto truth = eval_path_predicate(context, *test.operand);
    return truth ? std::optional(to_truth(*truth == Truth::Unknown)) : std::nullopt;
  }

  std::optional<Truth> operator()(const StartsWithPredicate& test) const {
    PathSequence items(context.shared.memory);
    if (!eval_operand(*test.operand, items)) return after_error();
    const auto* variable = std::get_if<PathVariable>(&test.prefix->node);
    const JsonValue* prefix = variable != nullptr ? find_path_variable(context, *variable)
                                                  : std::get_if<JsonValue>(&test.prefix->node);
    if (prefix == nullptr) return std::nullopt;
    return test_strings(items, [prefix](std::string_view text) {
      if (prefix->kind() != JsonValue::String) return Truth::Unknown;
      return to_truth(text.starts_with(prefix->string().view()));
    });
  }

  std::optional<Truth> operator()(const LikeRegexPredicate& test) const {
    PathSequence items(context.shared.memory);
    if (!eval_operand(*test.operand, items)) return after_error();
    return test_strings(items, [&](std::string_view text) {
      context.poll();  // one match in a long text takes its time
      return to_truth(like_regex_matches(test.pattern, text));
    });
  }

 private:
  bool eval_operand(const JsonPathExpr& expr, PathSequence& out) const {
    PathEvalContext inside = context;
    inside.first_only = false;
    return eval_path_expr(inside, expr, out);
  }

  // An operand that has no value leaves the predicate unknown, unless a variable is missing.
  std::optional<Truth> after_error() const {
    if (context.shared.error->kind() == Fault::NoSuchVariable) return std::nullopt;
    context.shared.error.reset();
    return Truth::Unknown;
  }

  template <class Test>
  Truth test_strings(const PathSequence& items, Test test) const {
    AnyItem any(context.shared.strict);
    for (const PathItem& item : items) {
      context.tick();
      if (any.settles(item.is(JsonValue::String) ? test(item.json()->string()) : Truth::Unknown)) break;
    }
    return any.result();
  }

  std::optional<Truth> compare_items(PathComparison op, const PathItem& a, const PathItem& b) const {
    if (a.json() != nullptr && b.json() != nullptr) return compare_json(op, *a.json(), *b.json());
    if (a.json() != nullptr || b.json() != nullptr) return Truth::Unknown;
    const auto order = compare_datetimes(a.datetime(), b.datetime(), context.shared.session);
    if (order) return *order ? compare(op, **order) : Truth::Unknown;
    context.fail(order.failure());
    return std::nullopt;
  }

  std::optional<Truth> compare_json(PathComparison op, const JsonValue& a, const JsonValue& b) const {
    if (a.kind() >= JsonValue::Array || b.kind() >= JsonValue::Array) return Truth::Unknown;
    if (a.is_null() != b.is_null()) return to_truth(op == PathComparison::NotEqual);
    if (a.kind() != b.kind()) return Truth::Unknown;
    switch (a.kind()) {
      case JsonValue::Bool:
        return compare(op, a.boolean() <=> b.boolean());
      case JsonValue::String:
        return compare(op, a.string() <=> b.string());
      case JsonValue::Number: {
        const auto order = compare_number_texts(a.number(), b.number());
        if (order) return compare(op, *order);
        context.fail(Fault::NumericOverflow);
        return std::nullopt;
      }
      default:
        return compare(op, std::strong_ordering::equal);  // null and null
    }
  }
};

}  // namespace

std::optional<Truth> eval_path_predicate(const PathEvalContext& context, const JsonPathPredicate& predicate) {
  check_stack();
  return std::visit(PredicateEvaluator{context}, predicate.node);
}

}  // namespace vorlane
