#include "sql/planner/tree_keys.h"

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "sql/encoding/index_entry.h"
#include "sql/eval/comparison.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/simple_condition.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"

namespace vorlane {
namespace {

// The functions, beside those of `static_type`, whose values have one type.
constexpr std::pair<std::string_view, ValueTag> kResults[] = {
    {"DATE", ValueTag::Date},
    {"DATETIME", ValueTag::Timestamp},
    {"JSONB_EXTRACT_PATH_TEXT", ValueTag::Text},
    {"JSON_EXTRACT", ValueTag::Text},
    {"JSON_EXTRACT_PATH_TEXT", ValueTag::Text},
    {"JSON_VALUE", ValueTag::Text},
    {"LENGTH", ValueTag::Integer},
    {"STRFTIME", ValueTag::Text},
};

bool is_extraction(const FunctionCall& call) { return call.name == "EXTRACT" || call.name == "DATE_PART"; }

// Whether the field of a date or time is an INTEGER, but for the year of an infinite date.
bool extracts_integer(const Expr& field) {
  constexpr std::string_view kFields[] = {"day",    "dow",   "doy",     "hour", "isodow", "isoyear",
                                          "minute", "month", "quarter", "week", "year"};
  const auto* literal = field.as<LiteralExpr>();
  return literal != nullptr && literal->value.tag() == ValueTag::Text &&
         std::ranges::count(kFields, ascii_lower(literal->value.as_text())) > 0;
}

// Finds the type of the values that an expression over a row has beside NULL.
class TypeFinder {
 public:
  explicit TypeFinder(const TableSchema& table) : table_(table) {}

  // ValueTag::Null: they may be of several.
  DataType type_of(const Expr& expr) const {
    check_stack();
    if (const TableColumn* column = named_column(expr, table_))
      return column->is_virtual() ? DataType() : column->data_type;
    if (const auto type = static_type(expr)) return *type;
    if (gives_boolean(expr)) return ValueTag::Boolean;
    if (const auto* collate = expr.as<CollateExpr>()) return type_of(*collate->operand);
    if (const auto* choice = expr.as<CoalesceExpr>()) return common_type(choice->operands);
    if (const auto* binary = expr.as<BinaryExpr>())
      return type_of_operation(binary->op, type_of(*binary->left), type_of(*binary->right));
    const auto* function = expr.as<FunctionExpr>();
    return function != nullptr ? type_of_call(*function->call) : DataType();
  }

  // Whether a few values may be of another type all the same: infinity is no INTEGER, and a part of a BLOB no
  // TEXT.
  bool has_strays(const Expr& expr) const {
    return any_expr(expr, [this](const Expr& node) {
      const auto* function = node.as<FunctionExpr>();
      if (function == nullptr || function->call->args.empty()) return false;
      const FunctionCall& call = *function->call;
      const bool is_part = call.name == "SUBSTR" || call.name == "SUBSTRING";
      return is_extraction(call) || (is_part && type_of(call.args.front()) != ValueTag::Text);
    });
  }

 private:
  DataType common_type(std::span<const Expr> exprs) const {
    const DataType first = type_of(exprs.front());
    const auto has_other = [&](const Expr& expr) { return type_of(expr) != first; };
    return std::ranges::any_of(exprs.subspan(1), has_other) ? DataType() : first;
  }

  static DataType type_of_operation(BinOp op, DataType left, DataType right) {
    const auto is_plain = [](DataType type) {
      return type == ValueTag::Text || is_number(type.tag) || is_temporal(type.tag);
    };
    switch (op) {
      case BinOp::JsonGet:
      case BinOp::JsonPath:
        return left == ValueTag::Json || left == ValueTag::Jsonb ? left : DataType();
      case BinOp::JsonGetText:
      case BinOp::JsonPathText:
        return ValueTag::Text;
      case BinOp::Concat:
        return is_plain(left) && is_plain(right) ? ValueTag::Text : ValueTag::Null;
      default:
        if (op > BinOp::Mod || !is_number(left.tag) || !is_number(right.tag)) return {};
        return left == right ? left : ValueTag::Real;
    }
  }

  DataType type_of_call(const FunctionCall& call) const {
    if (call.args.empty()) return {};
    if (call.name == "DATE_TRUNC" && call.args.size() > 1) return type_of(call.args[1]);
    if (is_extraction(call)) return extracts_integer(call.args.front()) ? ValueTag::Integer : ValueTag::Null;
    for (const auto& [name, type] : kResults)
      if (call.name.view() == name) return type;
    return {};
  }

  const TableSchema& table_;
};

const Expr& without_collation(const Expr& expr) {
  const auto* collate = expr.as<CollateExpr>();
  return collate != nullptr ? without_collation(*collate->operand) : expr;
}

bool is_computed(const IndexKey& key) { return std::holds_alternative<StoredExpr>(key); }

}  // namespace

TreeKeys::TreeKeys(const TableSchema& table) : table_(table), scope_(table_scope(table)) {
  for (const ColumnPosition position : table.primary_key) {
    const TableColumn& column = table.columns[position];
    const bool is_bytewise = column.comparison_collation() == Collation::Binary;
    primary_.push_back(add({position, is_bytewise ? column.collation : Collation::Binary}));
  }
  for (const IndexDef& index : table.indexes) indexes_.push_back(read(index));
}

const TreeKeys& TreeKeys::of(const TableSchema& table) { return table.attachments.get<TreeKeys>(table); }

TreeKeys::OfIndex TreeKeys::read(const IndexDef& index) {
  OfIndex keys;
  if (index.predicate)
    for (const Expr* part : split_conjuncts(index.predicate->expr))
      keys.predicate.push_back(bind_to_run(*part, table_, index_context({})));
  const size_t most_columns = table_.columns.size() + computed_.size() + index.keys.size();
  if (is_inverted(index.kind) || most_columns > kMaxColumns) return keys;
  for (const IndexKey& key : index.keys) {
    const auto* computed = std::get_if<StoredExpr>(&key);
    const auto column = computed != nullptr ? add(computed->expr) : add(std::get<KeyColumn>(key));
    if (!column) break;
    keys.columns.push_back(*column);
  }
  keys.own = keys.columns.size();
  if (keys.own == index.keys.size())
    keys.columns.insert(keys.columns.end(), primary_.begin(), primary_.end());
  keys.in_entry = index.unique ? keys.own : keys.columns.size();
  keys.described = std::ranges::none_of(index.keys, is_computed)
                       ? keys.own
                       : std::min<size_t>(keys.own, is_computed(index.keys.front()));
  return keys;
}

// The trees have the values as they are, whatever COLLATE stands around them.
std::optional<ColumnPosition> TreeKeys::add(const Expr& expr) {
  const auto known = find(expr, {});
  if (known) return is_of_table(*known) ? add(KeyColumn{*known, Collation::Binary}) : *known;
  const TypeFinder finder(table_);
  const DataType type = finder.type_of(expr);
  if (type == ValueTag::Null) return std::nullopt;
  Expr bound = without_collation(expr);
  bind_names(bound, scope_);
  return add({.column = {.data_type = type},
              .written = &expr,
              .bound = std::move(bound),
              .has_order = !finder.has_strays(expr)});
}

ColumnPosition TreeKeys::add(KeyColumn key) {
  if (const auto known = with_collation(key.position, key.collation)) return *known;
  const TableColumn& own = table_.columns[key.position];
  return add({.column = {.data_type = own.data_type, .nullable = own.nullable, .collation = key.collation},
              .collated = key.position});
}

ColumnPosition TreeKeys::add(Computed computed) {
  computed.column.position = static_cast<ColumnPosition>(table_.columns.size() + computed_.size());
  return computed_.emplace_back(std::move(computed)).column.position;
}

std::optional<ColumnPosition> TreeKeys::find(const Expr& expr, SuppliedRows supplied) const {
  const Expr& wanted = without_collation(expr);
  const uint32_t position = named_position(wanted, scope_, supplied);
  if (position < scope_.size()) return static_cast<ColumnPosition>(position);
  if (computed_.empty()) return std::nullopt;
  Expr bound = wanted;
  bind_names(bound, scope_, supplied);
  const auto found = std::ranges::find_if(computed_, [&](const Computed& computed) {
    return computed.written != nullptr && computed.bound == bound;
  });
  return found != computed_.end() ? std::optional(found->column.position) : std::nullopt;
}

std::optional<ColumnPosition> TreeKeys::with_collation(ColumnPosition position, Collation collation) const {
  if (column(position).collation == collation) return position;
  for (const Computed& computed : computed_)
    if (computed.written == nullptr && computed.collated == position &&
        computed.column.collation == collation)
      return computed.column.position;
  return std::nullopt;
}

bool TreeKeys::has_order(ColumnPosition column) const noexcept {
  return is_of_table(column) || computed_[column - table_.columns.size()].has_order;
}

bool TreeKeys::is_described(ColumnPosition column, const Expr& expr) const {
  const Expr* const key = computed_[column - table_.columns.size()].written;
  if (key == nullptr) return false;
  const Expr& computed = without_collation(*key);
  const ValueTag type = static_type(computed).value_or(ValueTag::Null).tag;
  const bool is_text = type == ValueTag::Text && (computed.as<FunctionExpr>() || computed.as<CastExpr>());
  if (!is_text && !(computed.as<CastExpr>() && is_number(type))) return false;
  return expr == *key || (is_text && !explicit_collation(*key) && !explicit_collation(expr));
}

bool TreeKeys::have_worked_out(const Expr& written) const {
  const auto column = find(written, {});
  return column && std::ranges::any_of(table_.indexes, [&](const IndexDef& index) {
           return !index.predicate && index.is_current() &&
                  std::ranges::count(of_index(index).own_columns(), *column) > 0;
         });
}

}  // namespace vorlane
