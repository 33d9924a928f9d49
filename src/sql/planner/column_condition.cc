#include "sql/planner/column_condition.h"

#include <algorithm>

#include "base/ascii.h"
#include "sql/eval/comparison.h"
#include "sql/eval/membership.h"
#include "sql/eval/stands_still.h"
#include "sql/planner/constant_values.h"
#include "sql/planner/safe_condition.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"
#include "sql/value/value_set.h"

namespace vorlane {
namespace {

void append_operands(const Expr& expr, BinOp op, std::vector<const Expr*>& operands) {
  check_stack();
  const auto* binary = expr.as<BinaryExpr>();
  if (binary == nullptr || binary->op != op) {
    operands.push_back(&expr);
    return;
  }
  append_operands(*binary->left, op, operands);
  append_operands(*binary->right, op, operands);
}

bool is_written_value(const Expr& expr) {
  return expr.as<LiteralExpr>() || expr.as<ParameterExpr>() || expr.as<BoundColumnExpr>();
}

// Whether a constant is more than a value that is written out, bound, called for or converted.
bool is_computed(const Expr& constant) {
  if (is_written_value(constant)) return false;
  return !(constant.as<FunctionExpr>() || constant.as<CastExpr>()) || !expr_is_constant(constant);
}

class TestFinder {
 public:
  TestFinder(const TreeKeys& keys, SuppliedRows supplied)
      : keys_(keys), scope_(table_scope(keys.table())), supplied_(supplied) {}

  std::optional<ColumnTest> find(const Expr& conjunct) const {
    auto test = find_test(conjunct);
    if (test) test->conjunct = &conjunct;
    return test;
  }

  // The cases of conditions that AND joins. Their tests are those of all, and of a side of each OR.
  std::vector<WhereCase> find_cases(std::span<const Expr* const> conjuncts) const {
    check_stack();
    std::vector<WhereCase> cases(1);
    for (const Expr* conjunct : conjuncts) {
      const auto sides = is_disjunction(*conjunct) ? find_sides(*conjunct) : std::vector<WhereCase>();
      if (!sides.empty() && (cases.size() == 1 || cases.size() * sides.size() <= kMostCombinedKeys)) {
        cases = multiply(cases, sides);
        continue;
      }
      const auto test = find(*conjunct);
      for (WhereCase& one : cases) {
        one.says_all &= test.has_value();
        if (test) one.tests.push_back(*test);
      }
    }
    return cases;
  }

 private:
  std::optional<ColumnTest> find_test(const Expr& conjunct) const {
    if (const auto* comparison = conjunct.as<BinaryExpr>())
      return find(*comparison->left, comparison->op, *comparison->right);
    if (const auto* distinct = conjunct.as<IsDistinctFromExpr>(); distinct && distinct->negated) {
      auto test = find(*distinct->left, BinOp::Eq, *distinct->right);
      if (test) test->form = ColumnCondition::Other;
      return test;
    }
    if (const auto* between = conjunct.as<BetweenExpr>(); between && !between->negated) return find(*between);
    if (const auto* list = conjunct.as<InListExpr>(); list && !list->negated) return find(*list);
    if (const auto* quantified = conjunct.as<QuantifiedExpr>()) return find(*quantified);
    if (const auto* like = conjunct.as<LikeExpr>(); like && !like->negated && !like->escape)
      return find(*like);
    if (const auto* null = conjunct.as<IsNullExpr>())
      if (const auto column = keys_.find(*null->operand, supplied_))
        return ColumnTest{ColumnCondition::Other, *column};
    if (const auto* not_null = conjunct.as<IsNotNullExpr>())
      if (const auto column = keys_.find(*not_null->operand, supplied_); column && has_one_type(*column))
        return ColumnTest{ColumnCondition::NotNull, *column};
    if (const auto* set = conjunct.as<InSetExpr>(); set && !set->negated)
      if (const auto column = find_column(*set->operand, [&] { return set_collation(*set, scope_); }))
        return ColumnTest{ColumnCondition::Other, *column};
    return std::nullopt;
  }

  // The cases of an OR. None where a side may be true for any row, as far as tests tell.
  std::vector<WhereCase> find_sides(const Expr& either) const {
    std::vector<WhereCase> sides;
    for (const Expr* side : split_disjuncts(either))
      for (WhereCase& one : find_cases(split_conjuncts(*side))) {
        if (one.tests.empty()) return {};
        sides.push_back(std::move(one));
      }
    return sides;
  }

  static std::vector<WhereCase> multiply(std::span<const WhereCase> cases, std::span<const WhereCase> sides) {
    std::vector<WhereCase> both;
    for (const WhereCase& one : cases)
      for (const WhereCase& side : sides) {
        both.push_back(one);
        both.back().tests.insert(both.back().tests.end(), side.tests.begin(), side.tests.end());
        both.back().says_all &= side.says_all;
      }
    return both;
  }

  std::optional<ColumnTest> find(const Expr& left, BinOp op, const Expr& right) const {
    if (!is_comparison(op) || op == BinOp::NotEq) return std::nullopt;
    const bool is_on_left = stands_still(right, supplied_);
    if (!is_on_left && !stands_still(left, supplied_)) return std::nullopt;
    const Expr &operand = is_on_left ? left : right, &constant = is_on_left ? right : left;
    const auto column = find_column(operand, left, right);
    if (!column || (op != BinOp::Eq && !keys_.has_order(*column))) return std::nullopt;
    const bool is_described =
        keys_.is_of_table(*column)
            ? !operand.as<CollateExpr>() && !is_computed(constant)
            : op == BinOp::Eq && is_written_value(constant) && keys_.is_described(*column, operand);
    return ColumnTest{.form = is_described ? ColumnCondition::Comparison : ColumnCondition::Other,
                      .column = *column,
                      .op = is_on_left ? op : mirrored(op),
                      .constant = &constant};
  }

  std::optional<ColumnTest> find(const BetweenExpr& between) const {
    const Expr &operand = *between.operand, &low = *between.low, &high = *between.high;
    const auto column = find_column(operand, operand, low);
    if (!column || !keys_.has_order(*column) || !is_usable(operand, low, *column) ||
        !is_usable(operand, high, *column))
      return std::nullopt;
    const bool is_described =
        keys_.is_of_table(*column) && !operand.as<CollateExpr>() && !is_computed(low) && !is_computed(high);
    return ColumnTest{is_described ? ColumnCondition::Between : ColumnCondition::Other, *column};
  }

  std::optional<ColumnTest> find(const InListExpr& list) const {
    const Expr& first = list.list.empty() ? *list.operand : list.list.front();
    const auto column = find_column(*list.operand, *list.operand, first);
    const auto usable = [&](const Expr& member) { return is_usable(*list.operand, member, *column); };
    if (!column || !std::ranges::all_of(list.list, usable)) return std::nullopt;
    return ColumnTest{ColumnCondition::Other, *column};
  }

  std::optional<ColumnTest> find(const QuantifiedExpr& quantified) const {
    const auto* array = std::get_if<Box<Expr>>(&quantified.right);
    if (array == nullptr || quantified.op != BinOp::Eq || quantified.quantifier != Quantifier::Any)
      return std::nullopt;
    const auto column = find_column(*quantified.left, *quantified.left, **array);
    if (!column || !stands_still(**array, supplied_)) return std::nullopt;
    return ColumnTest{ColumnCondition::Other, *column};
  }

  // LIKE ignores case as NOCASE does. So nobody can tell how a text without capitals compares.
  std::optional<ColumnTest> find(const LikeExpr& like) const {
    if (!stands_still(*like.pattern, supplied_)) return std::nullopt;
    const auto* function = like.operand->as<FunctionExpr>();
    const bool has_capitals = function == nullptr || function->call->name != "LOWER";
    const auto column =
        find_column(*like.operand, [=] { return has_capitals ? Collation::NoCase : Collation::Binary; });
    if (!column || keys_.column(*column).data_type.tag != ValueTag::Text) return std::nullopt;
    return ColumnTest{ColumnCondition::Other, *column};
  }

  // The column that an operand is, where its texts compare under this collation.
  template <class FindCollation>
  std::optional<ColumnPosition> find_column(const Expr& operand, const FindCollation& find_collation) const {
    const auto column = keys_.find(operand, supplied_);
    if (!column || keys_.column(*column).data_type.tag != ValueTag::Text) return column;
    return keys_.with_collation(*column, find_collation());
  }
  // The same in the comparison of these two.
  std::optional<ColumnPosition> find_column(const Expr& operand, const Expr& left, const Expr& right) const {
    return find_column(operand, [&] { return resolve_comparison_collation(left, right, scope_); });
  }

  bool has_one_type(ColumnPosition column) const {
    const TableColumn& known = keys_.column(column);
    return known.data_type != ValueTag::Null && !known.is_virtual() && keys_.has_order(column) &&
           !keys_.table().is_key_column(column);
  }

  // Whether the column's keys tell how the operand, which is the column, compares with it.
  bool is_usable(const Expr& operand, const Expr& constant, ColumnPosition column) const {
    return stands_still(constant, supplied_) &&
           (keys_.column(column).data_type.tag != ValueTag::Text ||
            resolve_comparison_collation(operand, constant, scope_) == keys_.column(column).collation);
  }

  const TreeKeys& keys_;
  const ColumnScope& scope_;
  const SuppliedRows supplied_;
};

// Without NULL, which equals nothing. Nothing when one of them fails.
std::optional<std::vector<Value>> member_values(const InListExpr& list, const StatementContext& context) {
  std::vector<Value> values;
  for (const Expr& member : list.list) {
    auto value = constant_value(member, context);
    if (!value) return std::nullopt;
    if (!value->is_null()) values.push_back(*std::move(value));
  }
  return values;
}

std::optional<std::vector<Value>> member_values(const QuantifiedExpr& any, const StatementContext& context) {
  const auto array = constant_value(*std::get<Box<Expr>>(any.right), context);
  if (!array || array->tag() != ValueTag::Array) return std::nullopt;
  std::vector<Value> values(array->as_array().begin(), array->as_array().end());
  std::erase_if(values, [](const Value& value) { return value.is_null(); });
  return values;
}

// The first of the texts that LIKE cannot match since they come behind those with its beginning; or one
// behind that. Empty: there may be none.
std::string find_end(std::string beginning) {
  while (!beginning.empty() && static_cast<unsigned char>(beginning.back()) >= 0x7F) beginning.pop_back();
  if (!beginning.empty()) ++beginning.back();
  return beginning;
}

// Whether a column of the table compares with the constant only once that is converted: day = '2024-02-29'.
bool is_converted(const Value& constant, const TreeKeys& keys, ColumnPosition column) {
  const ValueTag type = keys.column(column).data_type.tag;
  return keys.is_of_table(column) && constant.tag() != type &&
         !(is_number(constant.tag()) && is_number(type));
}

void append_conditions(const ColumnTest& test, const TreeKeys& keys, const StatementContext& context,
                       std::vector<ColumnCondition>& conditions) {
  const auto append = [&](BinOp op, std::variant<Value, ColumnCondition::List> constant) {
    ColumnCondition condition{test.form, test.column, op, std::move(constant)};
    if (condition.form < ColumnCondition::Other &&
        is_converted(condition.values().front(), keys, test.column))
      condition.form = ColumnCondition::Other;
    const auto place = std::ranges::upper_bound(conditions, condition.form, {}, &ColumnCondition::form);
    conditions.insert(place, std::move(condition));
  };
  const auto append_list = [&](std::vector<Value> members, BinOp op = BinOp::Eq) {
    append(op, std::make_shared<const std::vector<Value>>(std::move(members)));
  };
  if (const auto* between = test.conjunct->as<BetweenExpr>()) {
    auto low = constant_value(*between->low, context), high = constant_value(*between->high, context);
    if (!low || !high) return;
    append(BinOp::GtEq, *std::move(low));
    append(BinOp::LtEq, *std::move(high));
  } else if (const auto* list = test.conjunct->as<InListExpr>()) {
    if (auto values = member_values(*list, context)) append_list(*std::move(values));
  } else if (const auto* any = test.conjunct->as<QuantifiedExpr>()) {
    if (auto values = member_values(*any, context)) append_list(*std::move(values));
  } else if (const auto* set = test.conjunct->as<InSetExpr>()) {
    append_list(copy_values(set->values->members(), set->values->size(), context.cancel));
  } else if (test.conjunct->as<IsNotNullExpr>()) {
    append_list(std::vector<Value>(1), BinOp::GtEq);
  } else if (const auto* like = test.conjunct->as<LikeExpr>()) {
    const auto pattern = constant_value(*like->pattern, context);
    if (!pattern || pattern->tag() != ValueTag::Text || pattern->as_text().size() > kShortPattern) return;
    const std::string_view text = pattern->as_text();
    const std::string beginning = ascii_lower(text.substr(0, text.find_first_of("%_")));
    if (!beginning.empty()) append(BinOp::GtEq, Value::text(beginning));
    if (const std::string end = find_end(beginning); !end.empty()) append(BinOp::Lt, Value::text(end));
  } else {
    auto value = test.constant != nullptr ? constant_value(*test.constant, context) : Value();
    if (!value) return;
    if (value->is_null() && !test.conjunct->as<BinaryExpr>())
      append_list(std::vector<Value>(keys.table().is_key_column(test.column) ? 0 : 1));
    else
      append(test.op, *std::move(value));
  }
}

}  // namespace

std::vector<const Expr*> split_conjuncts(const Expr& where) {
  std::vector<const Expr*> conjuncts;
  append_operands(where, BinOp::And, conjuncts);
  return conjuncts;
}

std::vector<const Expr*> split_disjuncts(const Expr& condition) {
  std::vector<const Expr*> disjuncts;
  append_operands(condition, BinOp::Or, disjuncts);
  return disjuncts;
}

bool is_disjunction(const Expr& condition) noexcept {
  const auto* either = condition.as<BinaryExpr>();
  return either != nullptr && either->op == BinOp::Or;
}

std::vector<ExprOrder> find_orders(const Expr& condition) {
  if (const auto* between = condition.as<BetweenExpr>(); between != nullptr && !between->negated)
    return {{*between->low, *between->operand}, {*between->operand, *between->high}};
  const auto* binary = condition.as<BinaryExpr>();
  if (binary == nullptr || !asks_for_order(binary->op)) return {};
  if (binary->op == BinOp::Lt || binary->op == BinOp::LtEq) return {{*binary->left, *binary->right}};
  return {{*binary->right, *binary->left}};
}

std::optional<Value> constant_value(const Expr& expr, const StatementContext& context) {
  if (const auto* literal = expr.as<LiteralExpr>()) return literal->value;
  if (const auto* bound = expr.as<BoundColumnExpr>()) return bound->value;
  if (const auto* parameter = expr.as<ParameterExpr>()) {
    if (parameter->number == 0 || parameter->number > context.parameters.size()) return std::nullopt;
    return context.parameters[parameter->number - 1];
  }
  if (!stands_still(expr, SuppliedRows::of(context))) return std::nullopt;
  return try_constant(expr, context);
}

WhereParts::WhereParts(const Expr& where, const TableSchema& table, SuppliedRows supplied)
    : keys(TreeKeys::of(table)),
      where(where),
      conjuncts(split_conjuncts(where)),
      constants(find_constants(where, table_scope(table), supplied)),
      may_fail(!is_safe_condition(where)) {
  // An attempt leads to rows as its condition does, which fails for none that a tree steps over.
  for (const Expr*& conjunct : conjuncts)
    if (const auto* attempt = conjunct->as<AllOfExpr>(); attempt && attempt->conditions.size() == 1) {
      conjunct = &attempt->conditions.front();
      has_attempt = true;
    }
  const TestFinder finder(keys, supplied);
  std::vector<const Expr*> others;
  for (const Expr* conjunct : conjuncts)
    if (const auto test = finder.find(*conjunct))
      tests.insert(std::ranges::upper_bound(tests, test->form, {}, &ColumnTest::form), *test);
    else
      others.push_back(conjunct);
  if (std::ranges::any_of(others, [](const Expr* part) { return is_disjunction(*part); }))
    cases = finder.find_cases(others);
  if (cases.size() == 1) cases.clear();
}

std::vector<ColumnCondition> find_column_conditions(std::span<const ColumnTest> tests, const TreeKeys& keys,
                                                    const StatementContext& context) {
  std::vector<ColumnCondition> conditions;
  conditions.reserve(tests.size());
  for (const ColumnTest& test : tests) append_conditions(test, keys, context, conditions);
  return conditions;
}

std::vector<const Expr*> find_constants(const Expr& where, const ColumnScope& scope, SuppliedRows supplied) {
  const auto means_nothing = [&](const Expr& expr) {
    return is_name(expr) && !supplied.have(expr) && named_position(expr, scope, supplied) >= scope.size();
  };
  std::vector<const Expr*> constants = split_conjuncts(where);
  // A text of OLD or NEW may be compared by the collation of a column around it.
  std::erase_if(constants,
                [&](const Expr* part) { return any_expr(*part, is_name) || !stands_still(*part, supplied); });
  if (!constants.empty() && any_expr(where, means_nothing)) constants.clear();
  return constants;
}

bool let_none_pass(std::span<const Expr* const> constants, const StatementContext& context) {
  return std::ranges::any_of(constants, [&](const Expr* part) {
    const auto value = constant_value(*part, context);
    return value && !is_true(*value);
  });
}

}  // namespace vorlane
