#include "sql/schema/index_guard.h"

#include <fmt/format.h>

#include <algorithm>

#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"

namespace vorlane {
namespace {

constexpr std::string_view kGuardBegin = "CASE WHEN TRUE = 1 THEN ";

constexpr struct {
  IndexState state;
  std::string_view end;
} kGuards[] = {
    {IndexState::Current, " ELSE CAST('this index needs a newer version' AS INTEGER) END"},
    {IndexState::Failed, " ELSE CAST('this index needs a newer version, and REINDEX' AS INTEGER) END"},
    {IndexState::Kept, " ELSE CAST('this index needs a newer version, and a time zone' AS INTEGER) END"},
};

// What the values of an expression may be.
enum Kinds : uint8_t { kOthers = 0, kTruths = 1, kNumbers = 2, kBoth = 3 };

constexpr Kinds operator|(Kinds a, Kinds b) noexcept {
  return static_cast<Kinds>(static_cast<uint8_t>(a) | static_cast<uint8_t>(b));
}

// The functions that give a BOOLEAN.
constexpr std::string_view kTests[] = {
    "ISFINITE",          "JSONB_HAS_ALL_KEYS",   "JSONB_HAS_ANY_KEY", "JSONB_HAS_KEY",
    "JSONB_PATH_EXISTS", "JSONB_PATH_EXISTS_TZ", "JSONB_PATH_MATCH",  "JSONB_PATH_MATCH_TZ",
    "JSON_EXISTS",       "JSON_HAS_ALL_KEYS",    "JSON_HAS_ANY_KEY",  "JSON_HAS_KEY",
    "JSON_VALID",
};

Kinds kinds_of_type(ValueTag type) noexcept {
  switch (type) {
    case ValueTag::Boolean:
      return kTruths;
    case ValueTag::Integer:
    case ValueTag::Real:
      return kNumbers;
    case ValueTag::Null:   // a column of a materialised view may hold any
    case ValueTag::Array:  // = ANY compares its elements
      return kBoth;
    default:
      return kOthers;
  }
}

Kinds kinds_of_operator(BinOp op) noexcept {
  if (op <= BinOp::Mod || op >= BinOp::VectorL2) return kNumbers;
  const bool is_test = op <= BinOp::Or || op == BinOp::JsonContains || op == BinOp::JsonContainedBy ||
                       (op >= BinOp::JsonHasKey && op != BinOp::JsonDeletePath);
  return is_test ? kTruths : kOthers;
}

class ComparisonFinder {
 public:
  explicit ComparisonFinder(const TableSchema& table) : table_(table), has_seen_(table.columns.size()) {}

  bool compares_truths(const Expr& expr) {
    check_stack();
    return any_expr(expr, [this](const Expr& node) {
      const TableColumn* column = named_column(node, table_);
      return column != nullptr ? compares_truths(*column) : kinds_compared_by(node) == kBoth;
    });
  }

  bool compares_truths(const TableColumn& column) {
    if (!column.is_virtual() || has_seen_[column.position]) return false;
    has_seen_[column.position] = true;  // it may read itself
    return reads_behind(column) || compares_truths(column.generated->expr);
  }

 private:
  bool reads_behind(const TableColumn& column) const {
    return any_expr(column.generated->expr, [&](const Expr& node) {
      const TableColumn* read = named_column(node, table_);
      return read != nullptr && read->generated_kind && read->position > column.position;
    });
  }

  Kinds kinds_compared_by(const Expr& node) const {
    const auto* binary = node.as<BinaryExpr>();
    if (binary != nullptr && !is_comparison(binary->op)) return kOthers;
    if (const auto* choice = node.as<CaseExpr>()) {
      if (!choice->operand) return kOthers;
      Kinds kinds = kinds_of(*choice->operand);
      for (const CaseBranch& branch : choice->branches) kinds = kinds | kinds_of(branch.condition);
      return kinds;
    }
    switch (node.kind()) {
      case ExprKind::Binary:
      case ExprKind::Between:
      case ExprKind::InList:
      case ExprKind::IsDistinctFrom:
      case ExprKind::Quantified:
        return kinds_below(node);
      default:
        return kOthers;
    }
  }

  Kinds kinds_of(const Expr& expr) const {
    check_stack();
    if (gives_boolean(expr)) return kTruths;
    if (const TableColumn* column = named_column(expr, table_)) return kinds_of_type(column->data_type.tag);
    if (const auto* binary = expr.as<BinaryExpr>()) return kinds_of_operator(binary->op);
    if (const auto* choice = expr.as<CaseExpr>()) {
      Kinds kinds = choice->else_result ? kinds_of(*choice->else_result) : kOthers;
      for (const CaseBranch& branch : choice->branches) kinds = kinds | kinds_of(branch.result);
      return kinds;
    }
    if (const auto* literal = expr.as<LiteralExpr>())
      return literal->value.is_null() ? kOthers : kinds_of_type(literal->value.tag());
    if (const auto type = static_type(expr)) return kinds_of_type(type->tag);
    if (const auto* function = expr.as<FunctionExpr>()) {
      if (std::ranges::count(kTests, function->call->name.view()) != 0) return kTruths;
      return kNumbers | kinds_below(expr);  // GREATEST and its kin give one of their arguments
    }
    return kinds_below(expr);
  }

  Kinds kinds_below(const Expr& expr) const {
    Kinds kinds = kOthers;
    for_each_child(expr, [&](const Expr& child) { kinds = kinds | kinds_of(child); });
    return kinds;
  }

  const TableSchema& table_;
  std::vector<bool> has_seen_;  // by column
};

}  // namespace

bool needs_guard(const TableSchema& table, const IndexDef& index) {
  ComparisonFinder finder(table);
  const auto compares = [&](const IndexKey& key) {
    if (const auto* computed = std::get_if<StoredExpr>(&key)) return finder.compares_truths(computed->expr);
    return finder.compares_truths(table.columns[std::get<KeyColumn>(key).position]);
  };
  return (index.predicate && finder.compares_truths(index.predicate->expr)) ||
         std::ranges::any_of(index.keys, compares);
}

std::string with_guard(const GuardedText& text) {
  for (const auto& [state, end] : kGuards)
    if (state == text.state) return fmt::format("{}{}{}", kGuardBegin, text.sql, end);
  return text.sql;
}

GuardedText without_guard(std::string_view stored) {
  if (stored.starts_with(kGuardBegin)) {
    const std::string_view rest = stored.substr(kGuardBegin.size());
    // A version that does not know a guard takes it for a part of the expression, and puts its own around it.
    for (const auto& [state, end] : kGuards)
      if (rest.ends_with(end)) return {without_guard(rest.substr(0, rest.size() - end.size())).sql, state};
  }
  return {std::string(stored), IndexState::Outdated};
}

}  // namespace vorlane
