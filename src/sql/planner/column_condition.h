#pragma once

#include <memory>
#include <optional>
#include <span>
#include <variant>
#include <vector>

#include "sql/eval/bind_names.h"
#include "sql/planner/tree_keys.h"
#include "sql/schema/table_schema.h"
#include "sql/tree/expr.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// Lists for several columns of a key multiply, and so do ORs that an AND joins. Beyond this many keys or
// cases, those that are left are only tested on the rows.
inline constexpr size_t kMostCombinedKeys = 1000;

// The conditions that an AND joins, left to right; an expression that is no AND is the only one.
std::vector<const Expr*> split_conjuncts(const Expr& where);
// The same for OR.
std::vector<const Expr*> split_disjuncts(const Expr& condition);
bool is_disjunction(const Expr& condition) noexcept;

// Two expressions of which the first is not above the second wherever a condition is true.
struct ExprOrder {
  const Expr &low, &high;
};
// Those of <, <=, >, >= and BETWEEN, which has two; of another condition none.
std::vector<ExprOrder> find_orders(const Expr& condition);

// What an expression gives for every row of the statement. Nothing when that depends on the row, or when it
// fails: whoever evaluates it reports that.
std::optional<Value> constant_value(const Expr& expr, const StatementContext& context);

// What a part of a WHERE says about one column, as `TreeKeys` has them: its value compares so with a
// constant.
struct ColumnCondition {
  enum Form : uint8_t {
    Comparison,
    Between,
    Other,    // a list, or a computed or converted constant: EXPLAIN does not know that these help
    NotNull,  // which mostly says little, so only counting takes an index for it
  };

  Form form = Comparison;
  ColumnPosition column = 0;
  BinOp op = BinOp::Eq;  // Eq, Lt, Gt, LtEq or GtEq
  // With Eq also a list: the column equals a member. A list of one NULL asks for NULL, and with GtEq for all
  // else. The cases of a WHERE share them.
  using List = std::shared_ptr<const std::vector<Value>>;
  std::variant<Value, List> constant;

  std::span<const Value> values() const noexcept {
    if (const auto* one = std::get_if<Value>(&constant)) return {one, 1};
    return **std::get_if<List>(&constant);
  }
  bool asks_for_null() const noexcept {
    const auto* list = std::get_if<List>(&constant);
    return list != nullptr && (*list)->size() == 1 && (*list)->front().is_null();
  }
  // Whether it compares with NULL alone, or with no value at all.
  bool is_never_true() const noexcept {
    const auto* one = std::get_if<Value>(&constant);
    return one != nullptr ? one->is_null() : values().empty();
  }
};

// The same before the values of its constants are known. It refers to the WHERE.
struct ColumnTest {
  ColumnCondition::Form form = ColumnCondition::Comparison;
  ColumnPosition column = 0;
  BinOp op = BinOp::Eq;  // of a comparison, as if the column stood on its left
  // A comparison, IS NOT DISTINCT FROM, BETWEEN, IN, = ANY, LIKE or IS [NOT] NULL.
  const Expr* conjunct = nullptr;
  const Expr* constant = nullptr;  // of the first two
};

// One way in which a WHERE with ORs can be true: by a side of each.
struct WhereCase {
  std::vector<ColumnTest> tests;  // beside those that hold in all cases
  bool says_all = true;           // together with these
};

// A WHERE, taken apart once for all the values that its parameters may have. It refers to the WHERE.
struct WhereParts {
  WhereParts(const Expr& where, const TableSchema& table, SuppliedRows supplied);

  const TreeKeys& keys;  // of the table
  const Expr& where;
  std::vector<const Expr*> conjuncts;
  std::vector<const Expr*> constants;  // of these: see find_constants
  // In the order of their forms. A comparison of texts is left out unless it follows the column's collation.
  std::vector<ColumnTest> tests;
  std::vector<WhereCase> cases;  // one of them holds; none where no OR tells anything
  bool may_fail;                 // for some row
  bool has_attempt = false;      // which mostly takes longer than the rest
};

// What these tests say in one statement, in the order of their forms. Those of a WHERE are true wherever it
// is.
std::vector<ColumnCondition> find_column_conditions(std::span<const ColumnTest> tests, const TreeKeys& keys,
                                                    const StatementContext& context);

// The parts of a WHERE that read no row, as 1 = 0 does. None where a name means nothing: a row has to tell.
std::vector<const Expr*> find_constants(const Expr& where, const ColumnScope& scope, SuppliedRows supplied);

// Whether one of them is not true, so that no row passes. They may hold parameters, so each run asks.
bool let_none_pass(std::span<const Expr* const> constants, const StatementContext& context);

}  // namespace vorlane
