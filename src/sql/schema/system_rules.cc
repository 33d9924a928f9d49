#include "sql/schema/system_rules.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "sql/datetime/zone.h"
#include "sql/parser/lexer.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql_json_path/parser.h"

namespace vorlane {
namespace {

// What matters of an operand: a text beside a TIMESTAMP becomes one, and may name a zone.
enum Kinds : uint8_t { kOther = 0, kTimestamp = 1, kText = 2, kAny = 3 };

Kinds kinds_of_type(ValueTag type) noexcept {
  switch (type) {
    case ValueTag::Timestamp:
      return kTimestamp;
    case ValueTag::Text:
      return kText;
    case ValueTag::Null:   // a column of a materialised view may hold any
    case ValueTag::Array:  // = ANY compares its elements
      return kAny;
    default:
      return kOther;
  }
}

// Whether the expression holds a time with the name of a zone, such as '2026-12-20 12:00 Japan' or
// '20261220T1200[Japan]'. Behind the word TIMESTAMP, only the text still tells.
bool names_zone(std::string_view sql) {
  static const RE2 kDateAndName(R"((?s)^'\W*(\d+-\s*\d+-\s*\d|\d{8}).*[^0-9A-Za-z][A-Za-z])");
  return std::ranges::any_of(tokenize(sql), [&](const Token& token) {
    return token.kind == Token::Text &&
           RE2::PartialMatch({sql.data() + token.offset, token.length}, kDateAndName);
  });
}

// Whether a text is a JSON path that reads times, which may have a zone such as MSK, or asks for letters.
bool is_path_with_rules(std::string_view text) {
  const auto path = parse_json_path(text);
  if (!path) return false;
  const auto reads_time = [](const JsonPathExpr& expr) {
    const auto* access = std::get_if<PathAccess>(&expr.node);
    const auto* method = access != nullptr ? std::get_if<ItemMethod>(&access->accessor) : nullptr;
    return method != nullptr && method->kind >= ItemMethod::Datetime && method->kind <= ItemMethod::Date;
  };
  return std::ranges::any_of(path->exprs, reads_time) ||
         std::ranges::any_of(path->predicates, [](const JsonPathPredicate& predicate) {
           return std::holds_alternative<LikeRegexPredicate>(predicate.node);
         });
}

bool compares_operands(const Expr& node) {
  if (const auto* binary = node.as<BinaryExpr>()) return is_comparison(binary->op);
  if (const auto* function = node.as<FunctionExpr>()) {
    static constexpr std::string_view kChoices[] = {"GREATEST", "LEAST", "MAX", "MIN"};
    return std::ranges::count(kChoices, function->call->name.view()) > 0;
  }
  const auto* choice = node.as<CaseExpr>();
  return (choice != nullptr && choice->operand) || node.as<BetweenExpr>() || node.as<InListExpr>() ||
         node.as<IsDistinctFromExpr>() || node.as<QuantifiedExpr>();
}

class RuleFinder {
 public:
  explicit RuleFinder(const TableSchema& table) : table_(table), has_seen_(table.columns.size()) {}

  bool follows_rules(const TableColumn& column) {
    if (has_seen_[column.position]) return false;
    has_seen_[column.position] = true;  // it may read itself
    // Rows from before ADD COLUMN have a constant DEFAULT as it comes out today. Others were written to them.
    const auto& default_value = column.default_value;
    return (default_value && expr_is_constant(default_value->expr) &&
            follows_rules(column, *default_value)) ||
           (column.is_virtual() && follows_rules(column, *column.generated));
  }

  bool follows_rules(const StoredExpr& stored) {
    return names_zone(stored.sql) ||
           any_expr(stored.expr, [this](const Expr& node) { return reads_rules(node); });
  }

 private:
  // Whether the column may get another value from the expression.
  bool follows_rules(const TableColumn& column, const StoredExpr& stored) {
    const bool converts = column.data_type.tag == ValueTag::Timestamp;
    return (converts && may_be_text(stored.expr)) || follows_rules(stored);
  }

  bool reads_rules(const Expr& node) {
    if (const TableColumn* column = named_column(node, table_)) return follows_rules(*column);
    if (const auto* literal = node.as<LiteralExpr>())
      return literal->value.tag() == ValueTag::Text && is_path_with_rules(literal->value.as_text());
    if (const auto* cast = node.as<CastExpr>())
      return cast->data_type.tag == ValueTag::Timestamp && may_be_text(*cast->operand);
    if (const auto* function = node.as<FunctionExpr>()) {
      const FunctionCall& call = *function->call;
      if (call.name == "DATE_TRUNC" && call.args.size() > 2) return true;
      if (call.name == "DATETIME" && !call.args.empty() && may_be_text(call.args.front())) return true;
    }
    return compares_operands(node) && compares_text_with_timestamp(node);
  }

  bool compares_text_with_timestamp(const Expr& node) const {
    int before = kOther;
    return any_child(node, [&](const Expr& operand) {
      const Kinds kinds = kinds_of(operand);
      const bool meets = ((kinds & kText) != 0 && (before & kTimestamp) != 0) ||
                         ((kinds & kTimestamp) != 0 && (before & kText) != 0);
      before |= kinds;
      return meets;
    });
  }

  bool may_be_text(const Expr& expr) const { return (kinds_of(expr) & kText) != 0; }

  Kinds kinds_of(const Expr& expr) const {
    if (const auto* literal = expr.as<LiteralExpr>())  // `names_zone` looks at texts
      return literal->value.tag() == ValueTag::Timestamp ? kTimestamp : kOther;
    if (const TableColumn* column = named_column(expr, table_)) return kinds_of_type(column->data_type.tag);
    if (const auto type = static_type(expr)) return kinds_of_type(type->tag);
    if (gives_boolean(expr)) return kOther;
    if (const auto* binary = expr.as<BinaryExpr>()) return binary->op <= BinOp::Mod ? kTimestamp : kText;
    return kAny;
  }

  const TableSchema& table_;
  std::vector<bool> has_seen_;  // by column
};

}  // namespace

bool follows_system_rules(const TableSchema& table, const IndexDef& index) {
  RuleFinder finder(table);
  const auto follows = [&](const IndexKey& key) {
    if (const auto* computed = std::get_if<StoredExpr>(&key)) return finder.follows_rules(*computed);
    return finder.follows_rules(table.columns[std::get<KeyColumn>(key).position]);
  };
  return (index.predicate && finder.follows_rules(*index.predicate)) ||
         std::ranges::any_of(index.keys, follows);
}

bool follows_system_rules(const TableSchema& table, const TableColumn& column) {
  return RuleFinder(table).follows_rules(column);
}

const std::string& system_rules() {
  // With more letters, their class needs more steps.
  static const std::string rules =
      fmt::format("{} {}", TimeZone::describe_rules(), RE2("\\pL").ProgramSize());
  return rules;
}

}  // namespace vorlane
