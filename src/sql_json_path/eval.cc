#include "sql_json_path/eval.h"

#include "sql/value/check_stack.h"
#include "sql/value/sql_error.h"
#include "sql_json_path/arithmetic.h"
#include "sql_json_path/context.h"

namespace vorlane {
namespace {

using Fault = JsonPathEvalError;

Text symbol_of(PathOperator op) {
  const char symbol = static_cast<char>(op);
  return std::string_view(&symbol, 1);
}

JsonValue to_json(Truth truth) {
  if (truth == Truth::Unknown) return nullptr;
  return truth == Truth::True;
}

// Evaluates one node of a tree: one function for each kind.
struct ExprEvaluator {
  const PathEvalContext& context;
  PathSequence& out;

  bool operator()(const PathRoot&) const { return give(PathItem(context.shared.root)); }
  bool operator()(const PathCurrent&) const { return give(*context.current); }
  bool operator()(const PathLast&) const { return give(PathItem::make(context.last)); }
  bool operator()(const JsonValue& literal) const { return give(PathItem(literal)); }

  bool operator()(const PathVariable& variable) const {
    const JsonValue* value = find_path_variable(context, variable);
    return value != nullptr && give(PathItem(*value));
  }

  bool operator()(const PathCondition& condition) const {
    const auto truth = eval_path_predicate(context, *condition.predicate);
    return truth && give(PathItem::make(to_json(*truth)));
  }

  // The whole base comes first, then the step for each of its items.
  bool operator()(const PathAccess& access) const {
    PathSequence base(context.shared.memory);
    PathEvalContext whole = context;
    whole.first_only = false;
    if (!eval_path_expr(whole, *access.base, base)) return false;
    const size_t before = out.size();
    for (const PathItem& item : base) {
      context.tick();
      if (!apply_accessor(context, item, access.accessor, out)) return false;
      if (context.may_stop_early() && out.size() > before) break;
    }
    return true;
  }

  bool operator()(const PathUnary& unary) const {
    PathSequence operand(context.shared.memory);
    if (!eval_path_expr(context, *unary.operand, operand)) return false;
    for (const PathItem& item : operand) {
      if (context.is_lax() && item.is(JsonValue::Array)) {
        for (const JsonValue& element : item.json()->array())
          if (!apply_sign(unary.sign, item.part(element))) return false;
      } else if (!apply_sign(unary.sign, item)) {
        return false;
      }
    }
    return true;
  }

  bool apply_sign(PathOperator sign, const PathItem& item) const {
    if (!item.is(JsonValue::Number)) return context.fail(Fault::UnaryOperandNotNumeric, symbol_of(sign));
    if (sign == PathOperator::Add) return give(item);
    auto negated = negate_number(item.json()->number());
    return negated ? give(PathItem::make(JsonValue::number(*negated))) : context.fail(Fault::NumericOverflow);
  }

  bool operator()(const PathBinary& binary) const {
    PathSequence left(context.shared.memory), right(context.shared.memory);
    if (!eval_path_expr(context, *binary.left, left) || !eval_path_expr(context, *binary.right, right))
      return false;
    const JsonValue* a = single_number(left);
    if (a == nullptr) return context.fail(Fault::LeftOperandNotSingleNumeric, symbol_of(binary.op));
    const JsonValue* b = single_number(right);
    if (b == nullptr) return context.fail(Fault::RightOperandNotSingleNumeric, symbol_of(binary.op));

    context.poll();  // one operation on long numbers takes its time
    const auto result = calculate(binary.op, a->number(), b->number());
    return result ? give(PathItem::make(JsonValue::number(*result))) : context.fail(result.failure());
  }

  // The number that is all of a sequence, or all of the array that is.
  const JsonValue* single_number(const PathSequence& operand) const {
    if (operand.size() != 1) return nullptr;
    const JsonValue* value = operand[0].json();
    if (context.is_lax() && operand[0].is(JsonValue::Array) && value->array().size() == 1)
      value = &value->array().front();
    return value != nullptr && value->kind() == JsonValue::Number ? value : nullptr;
  }

  bool give(PathItem item) const {
    out.push_back(std::move(item));
    return true;
  }
};

}  // namespace

bool eval_path_expr(const PathEvalContext& context, const JsonPathExpr& expr, PathSequence& out) {
  check_stack();
  return std::visit(ExprEvaluator{context, out}, expr.node);
}

const JsonValue* find_path_variable(const PathEvalContext& context, const PathVariable& variable) {
  const JsonValue* vars = context.shared.vars;
  const JsonValue* value = vars != nullptr ? vars->find(variable.name) : nullptr;
  if (value == nullptr) context.fail(Fault::NoSuchVariable, variable.name);
  return value;
}

Result<std::vector<PathItem>, JsonPathEvalError> jsonpath_eval(const PathQuery& query) {
  PathEvaluation evaluation{query.document, query.vars, query.session, query.path.strict,
                            PathMemory(query.document, query.cancel)};
  const PathItem root(query.document);
  const PathEvalContext context{evaluation, &root, 0, query.first_only};
  if (const auto* predicate = std::get_if<const JsonPathPredicate*>(&query.path.root)) {
    const auto truth = eval_path_predicate(context, **predicate);
    if (!truth) return *evaluation.error;
    return std::vector{PathItem::make(to_json(*truth))};
  }
  PathSequence result(evaluation.memory);
  if (!eval_path_expr(context, *std::get<const JsonPathExpr*>(query.path.root), result))
    return *evaluation.error;
  std::vector<PathItem> items = result.take_items();
  for (PathItem& item : items)
    if (item.json() == nullptr) item = PathItem::make(JsonValue(item.datetime().to_string()));
  return items;
}

}  // namespace vorlane
