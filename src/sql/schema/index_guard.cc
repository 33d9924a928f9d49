#include "sql/schema/index_guard.h"

#include <fmt/format.h>

#include <algorithm>

#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"

namespace vorlane {
namespace {

// Each begins with something that older versions take for false.
constexpr std::string_view kTruthGuard = "CASE WHEN TRUE = 1 THEN ";
constexpr std::string_view kDocumentGuard = "CASE WHEN '-1'::JSONB < '1'::JSONB THEN ";

constexpr struct {
  IndexState state;
  std::string_view begin, end;
} kGuards[] = {
    {IndexState::Bytewise, kTruthGuard, " ELSE CAST('this index needs a newer version' AS INTEGER) END"},
    {IndexState::Current, kDocumentGuard, " ELSE CAST('this index needs a newer version' AS INTEGER) END"},
    {IndexState::Failed, kTruthGuard,
     " ELSE CAST('this index needs a newer version, and REINDEX' AS INTEGER) END"},
    {IndexState::Kept, kTruthGuard,
     " ELSE CAST('this index needs a newer version, and a time zone' AS INTEGER) END"},
};

// What the values of an expression may be.
enum Kinds : uint8_t { kOthers = 0, kTruths = 1, kNumbers = 2, kBoth = 3, kDocuments = 4, kAny = 7 };

constexpr Kinds operator|(Kinds a, Kinds b) noexcept {
  return static_cast<Kinds>(static_cast<uint8_t>(a) | static_cast<uint8_t>(b));
}
constexpr Kinds operator&(Kinds a, Kinds b) noexcept {
  return static_cast<Kinds>(static_cast<uint8_t>(a) & static_cast<uint8_t>(b));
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
    case ValueTag::Jsonb:
      return kDocuments;
    case ValueTag::Null:   // a column of a materialised view may hold any
    case ValueTag::Array:  // = ANY compares its elements
      return kAny;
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

bool asks_for_order(const Expr& node) {
  if (const auto* binary = node.as<BinaryExpr>()) return asks_for_order(binary->op);
  if (const auto* quantified = node.as<QuantifiedExpr>()) return asks_for_order(quantified->op);
  if (const auto* function = node.as<FunctionExpr>()) {
    constexpr std::string_view kChoices[] = {"GREATEST", "LEAST", "MAX", "MIN"};
    return std::ranges::count(kChoices, function->call->name.view()) > 0;
  }
  return node.as<BetweenExpr>() != nullptr;
}

class ComparisonFinder {
 public:
  explicit ComparisonFinder(const TableSchema& table) : table_(table), has_seen_(table.columns.size()) {}

  // What `least_state` says, as far as this expression or column tells.
  IndexState least_state(const Expr& expr) {
    check_stack();
    auto least = IndexState::Outdated;
    any_expr(expr, [&](const Expr& node) {
      const TableColumn* column = named_column(node, table_);
      least = std::max(least, column != nullptr ? least_state(*column) : state_for(node));
      return least == IndexState::Current;
    });
    return least;
  }

  IndexState least_state(const TableColumn& column) {
    if (!column.is_virtual() || has_seen_[column.position]) return IndexState::Outdated;
    has_seen_[column.position] = true;  // it may read itself
    return std::max(reads_behind(column) ? IndexState::Bytewise : IndexState::Outdated,
                    least_state(column.generated->expr));
  }

 private:
  IndexState state_for(const Expr& node) const {
    if (orders_documents(node)) return IndexState::Current;
    return (kinds_compared_by(node) & kBoth) == kBoth ? IndexState::Bytewise : IndexState::Outdated;
  }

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

  // Whether it asks which of two documents comes first.
  bool orders_documents(const Expr& node) const {
    if (!asks_for_order(node)) return false;
    int documents = 0;
    for_each_child(node, [&](const Expr& operand) { documents += (kinds_of(operand) & kDocuments) != 0; });
    return documents > 1;
  }

  Kinds kinds_of(const Expr& expr) const {
    check_stack();
    if (gives_boolean(expr)) return kTruths;
    if (const TableColumn* column = named_column(expr, table_)) return kinds_of_type(column->data_type.tag);
    if (const auto* binary = expr.as<BinaryExpr>()) {
      const bool gives_text = binary->op == BinOp::JsonGetText || binary->op == BinOp::JsonPathText;
      return kinds_of_operator(binary->op) | (gives_text ? kOthers : kinds_below(expr) & kDocuments);
    }
    if (const auto* choice = expr.as<CaseExpr>()) {
      Kinds kinds = choice->else_result ? kinds_of(*choice->else_result) : kOthers;
      for (const CaseBranch& branch : choice->branches) kinds = kinds | kinds_of(branch.result);
      return kinds;
    }
    if (const auto* literal = expr.as<LiteralExpr>())
      return literal->value.is_null() ? kOthers : kinds_of_type(literal->value.tag());
    if (const auto type = static_type(expr)) return kinds_of_type(type->tag);
    if (const auto* function = expr.as<FunctionExpr>()) {
      const std::string_view name = function->call->name.view();
      if (std::ranges::count(kTests, name) != 0) return kTruths;
      const bool gives_document = name.find("JSONB") != std::string_view::npos || name == "JSON_QUERY";
      // GREATEST and its kin give one of their arguments.
      return kNumbers | (gives_document ? kDocuments : kOthers) | kinds_below(expr);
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

IndexState least_state(const TableSchema& table, const IndexDef& index) {
  ComparisonFinder finder(table);
  auto least = index.predicate ? finder.least_state(index.predicate->expr) : IndexState::Outdated;
  for (const IndexKey& key : index.keys) {
    const auto* computed = std::get_if<StoredExpr>(&key);
    least = std::max(least, computed != nullptr
                                ? finder.least_state(computed->expr)
                                : finder.least_state(table.columns[std::get<KeyColumn>(key).position]));
  }
  return least;
}

std::string with_guard(const GuardedText& text) {
  for (const auto& [state, begin, end] : kGuards) {
    if (state != text.state) continue;
    std::string guarded = fmt::format("{}{}{}", begin, text.sql, end);
    // A version that knows only the other guard needs that, too. Else it may hold the index for one to be
    // made anew, fail to do so, and go on without it, also where it is UNIQUE.
    return state == IndexState::Current ? with_guard({guarded, IndexState::Bytewise}) : guarded;
  }
  return text.sql;
}

GuardedText without_guard(std::string_view stored) {
  for (const auto& [state, begin, end] : kGuards) {
    if (!stored.starts_with(begin) || !stored.ends_with(end)) continue;
    const GuardedText inner =
        without_guard(stored.substr(begin.size(), stored.size() - begin.size() - end.size()));
    const bool has_both = state == IndexState::Bytewise && inner.state == IndexState::Current;
    // A version that does not know a guard takes it for a part of the expression, and puts its own around it.
    const bool failed_at_guard = state > IndexState::Current && inner.state != IndexState::Outdated;
    return {inner.sql, has_both ? IndexState::Current : state, failed_at_guard};
  }
  return {std::string(stored), IndexState::Outdated};
}

}  // namespace vorlane
