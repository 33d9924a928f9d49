#include "sql/executor/join/join.h"

#include <gtest/gtest.h>

#include "sql/eval/eval.h"
#include "sql/parser/parse.h"
#include "sql/value/compare.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

// The rows that a nested loop over the evaluator gives, in the order that a join promises.
std::vector<Row> nested_loop(const Relation& left, const Relation& right, JoinType type, const Expr& on) {
  Relation both = left;
  both.columns.insert(both.columns.end(), right.columns.begin(), right.columns.end());
  const ColumnScope scope = scope_of(both.columns);
  const StatementContext context;
  std::vector<Row> rows;
  const std::vector<Row> right_rows = right.rows.to_rows();
  std::vector<bool> matched(right.rows.size());
  for (const Row& a : left.rows.to_rows()) {
    bool found = false;
    for (size_t i = 0; i < right.rows.size(); ++i) {
      Row row = a;
      row.insert(row.end(), right_rows[i].begin(), right_rows[i].end());
      if (!is_true(eval_expr(on, {.statement = context, .scope = scope, .row = row}))) continue;
      found = matched[i] = true;
      rows.push_back(row);
    }
    if (found || (type != JoinType::Left && type != JoinType::FullOuter)) continue;
    rows.push_back(a);
    rows.back().resize(both.columns.size());
  }
  if (type != JoinType::Right && type != JoinType::FullOuter) return rows;
  for (size_t i = 0; i < right.rows.size(); ++i) {
    if (matched[i]) continue;
    Row row(left.columns.size());
    row.insert(row.end(), right_rows[i].begin(), right_rows[i].end());
    rows.push_back(row);
  }
  return rows;
}

std::string shown(const std::vector<Row>& rows) {
  std::string text;
  for (const Row& row : rows) {
    for (const Value& value : row) text += value.debug_text() + " ";
    text += "/ ";
  }
  return text;
}

Relation relation(const char* source, Collation collation, const std::vector<Value>& keys) {
  const std::string prefix = std::string(source) + ".";
  std::vector<Row> rows;
  for (size_t i = 0; i < keys.size(); ++i)
    rows.push_back({keys[i], Value::integer(static_cast<int64_t>(i % 3))});
  return {{{prefix + "k", ValueTag::Null, collation}, {prefix + "n", ValueTag::Integer}}, std::move(rows)};
}

TEST(Join, AgreesWithANestedLoop) {
  const auto integer = Value::integer;
  const auto date = [](const char* text) { return Value::text(text); };
  const Value noon = Value::timestamp(kMicrosPerDay / 2), midnight = Value::timestamp(kMicrosPerDay);
  const std::vector<std::vector<Value>> sides = {
      {},
      {integer(1), Value(), integer(2), integer(2), integer(3)},
      {integer(2), integer(2), Value(), integer(5), integer(1)},
      {Value::real(2), Value::real(1.5), integer(1), Value()},
      {Value::text("a"), Value::text("B"), Value::text("A"), Value(), Value::text("b ")},
      {Value::date(0), Value::date(1), Value(), Value::date(1)},
      {date("1970-01-02"), date("1970-01-01"), date("no date"), date("1970-01-02 00:00")},
      {noon, midnight, integer(1), Value::date(1)},
      {Value::interval({1, 0, 0}), Value::interval({0, 30, 0}), integer(30)},
  };
  const StatementContext context;
  for (const char* on : {"l.k = r.k", "r.k = l.k", "l.k = r.k AND l.n = r.n", "l.k = r.k AND l.n < r.n",
                         "l.n = 1", "l.k < r.k", "TRUE"}) {
    const Expr condition = parse_stored_expression(on);
    for (const Collation collation : {Collation::Binary, Collation::NoCase})
      for (const auto& left_keys : sides)
        for (const auto& right_keys : sides)
          for (const JoinType type :
               {JoinType::Inner, JoinType::Cross, JoinType::Left, JoinType::Right, JoinType::FullOuter}) {
            const Relation left = relation("l", collation, left_keys),
                           right = relation("r", Collation::Binary, right_keys);
            ASSERT_EQ(shown(join_relations(left, right, type, condition, context).rows.to_rows()),
                      shown(nested_loop(left, right, type, condition)))
                << on << ", join type " << static_cast<int>(type);
          }
  }
}

}  // namespace
}  // namespace vorlane
