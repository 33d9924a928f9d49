#pragma once

#include "sql/eval/eval.h"

namespace vorlane {

// x IN (a, b, ...), x IN a set of known values, and x <op> ANY or ALL (array).
Value eval_in_list(const InListExpr& expr, const EvalContext& context);
Value eval_in_set(const InSetExpr& expr, const EvalContext& context);
Value eval_quantified(const QuantifiedExpr& expr, const EvalContext& context);

// The steps of `eval_in_set`. The collation is that of the tested expression, else that of the set.
Collation set_collation(const InSetExpr& set, const ColumnScope& scope);
Value look_up_in_set(const Value& value, const InSetExpr& expr, Collation collation,
                     const CancelFlag* cancel);
// Whether a value of this kind may equal members that the set does not find by itself.
bool must_scan(ValueTag tag, const InSetExpr& set) noexcept;

// x IN (values).
InSetExpr make_in_set(Expr operand, std::shared_ptr<const ValueSet> values, bool negated,
                      Collation collation);

// The family of a kind of value, and those whose members `=` may find equal to one of this kind although they
// hash otherwise. Both are sets of ConversionFamilies.
uint8_t family_of(ValueTag tag) noexcept;
uint8_t convertible_families(ValueTag tag) noexcept;

}  // namespace vorlane
