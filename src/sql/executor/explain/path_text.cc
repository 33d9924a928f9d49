#include "sql/executor/explain/path_text.h"

#include <fmt/format.h>

#include <cmath>

#include "base/ascii.h"
#include "base/float_digits.h"
#include "sql/value/operators.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

// To be read by people: it need not parse.
std::string sql_literal(const Value& value) {
  switch (value.tag()) {
    case ValueTag::Real:
      return std::isfinite(value.as_real()) ? FloatDigits(value.as_real()).plain_text()
                                            : value_to_display(value);
    case ValueTag::Text:
      return fmt::format("'{}'", value.as_text().view());
    case ValueTag::Blob:
      return "BLOB";
    case ValueTag::Boolean:
      return value.as_boolean() ? "true" : "false";
    case ValueTag::Time:
    case ValueTag::Date:
    case ValueTag::Timestamp:
    case ValueTag::Interval:
    case ValueTag::Json:
      return fmt::format("{} '{}'", tag_name(value.tag()), value_to_display(value));
    case ValueTag::Jsonb:
    case ValueTag::TsVector:
    case ValueTag::TsQuery:
      return fmt::format("{} '<binary>'", tag_name(value.tag()));
    case ValueTag::Vector:
      return fmt::format("VECTOR({})", value.as_vector().size());
    default:
      return value_to_display(value);
  }
}

// What a path knows of the columns of its key: "a = 1, b > 5".
class Terms {
 public:
  explicit Terms(const TableSchema& table) : table_(table) {}

  void add(ColumnPosition column, BinOp op, std::string_view value) {
    if (!text_.empty()) text_ += ", ";
    text_ += fmt::format("{} {} {}", table_.columns[column].name, operator_sql(op), value);
  }

  std::string in_parentheses() const { return text_.empty() ? "" : fmt::format(" ({})", text_); }

 private:
  const TableSchema& table_;
  std::string text_;
};

std::string describe_key(const TableSchema& table, const AccessPath& path) {
  Terms terms(table);
  if (path.kind == AccessPath::PkRange) {
    for (const KeyBound& bound : path.bounds)
      terms.add(table.primary_key[0], bound.op, sql_literal(bound.value));
    return "PRIMARY KEY RANGE" + terms.in_parentheses();
  }
  for (size_t i = 0; i < path.equal.size(); ++i)
    terms.add(table.primary_key[i], BinOp::Eq, sql_literal(path.equal[i]));
  return (path.kind == AccessPath::PkPrefix ? "PRIMARY KEY PREFIX" : "PRIMARY KEY") + terms.in_parentheses();
}

// What an index computes is not shown.
std::string describe_index(const TableSchema& table, const AccessPath& path) {
  Terms terms(table);
  const auto add = [&](size_t key, BinOp op) {
    if (const auto* column = std::get_if<KeyColumn>(&path.index->keys[key]))
      terms.add(column->position, op, "?");
  };
  for (size_t i = 0; i < path.equal.size(); ++i) add(i, BinOp::Eq);
  for (const KeyBound& bound : path.bounds) add(path.equal.size(), bound.op);
  return "INDEX " + path.index->name + terms.in_parentheses();
}

}  // namespace

std::string describe_access_path(const FromItem& item, const TableSchema& table, const AccessPath& path,
                                 Txn& txn) {
  const uint64_t rows = txn.open_tree(table.name).entries;
  std::string name = ascii_lower(item.name);
  if (!equals_ignore_case(item.qualifier(), item.name)) name += " AS " + ascii_lower(item.qualifier());
  if (path.kind == AccessPath::FullScan) return fmt::format("SCAN TABLE {} rows={}", name, rows);
  return fmt::format("SEARCH TABLE {} USING {} of {} rows", name,
                     path.index != nullptr ? describe_index(table, path) : describe_key(table, path), rows);
}

}  // namespace vorlane
