#include "sql/planner/simple_condition.h"

#include <gtest/gtest.h>

#include "sql/eval/eval.h"
#include "sql/parser/parse.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_text.h"
#include "sql/value/compare.h"
#include "sql/value/sql_error.h"
#include "sql/value/value_text.h"
#include "support/changing_table.h"

namespace vorlane {
namespace {

// What a test of a row says: true, false or the failure.
template <class Test>
std::string outcome(Test&& test) {
  try {
    return test() ? "true" : "false";
  } catch (const SqlError& error) {
    return error.what();
  }
}

// Makes conditions on the columns of a table, often such that some rows meet them.
class RandomConditions {
 public:
  RandomConditions(RandomValues& random, const ChangingTable& table) : random_(random), table_(table) {}

  Expr any() {
    if (random_.below(4) == 0) return binary(any(), BinOp::And, any());
    const TableSchema& schema = table_.schema();
    const TableColumn& column = schema.columns[random_.below(schema.columns.size())];
    Expr operand = ColumnExpr{column.name};
    if (random_.below(4) == 0)
      return BetweenExpr{boxed(operand), boxed(constant(column)), boxed(constant(column)),
                         random_.below(2) == 0};
    if (random_.below(4) == 0)
      operand =
          binary(operand, random_.below(2) == 0 ? BinOp::Add : BinOp::Sub, LiteralExpr{Value::integer(1)});
    const auto op = static_cast<BinOp>(static_cast<uint64_t>(BinOp::Eq) + random_.below(6));
    return random_.below(2) == 0 ? binary(operand, op, constant(column))
                                 : binary(constant(column), op, operand);
  }

 private:
  Expr constant(const TableColumn& column) {
    const auto& entries = table_.entries();
    const Value stored = table_.expected(entries[random_.below(entries.size())])[column.position];
    switch (random_.below(8)) {
      case 0:
        return LiteralExpr{random_.any()};
      case 1:
        return LiteralExpr{Value::integer(random_.integer())};
      case 2:
        return LiteralExpr{Value::real(static_cast<double>(random_.below(1000)) / 2)};
      case 3:
        if (stored.tag() >= ValueTag::Time && stored.tag() <= ValueTag::Interval)
          return LiteralExpr{Value::text(value_to_text(stored))};
        return ParameterExpr{1};
      default:
        return LiteralExpr{stored};
    }
  }

  RandomValues& random_;
  const ChangingTable& table_;
};

TEST(SimpleCondition, SaysTheSameWhenItIsBound) {
  RandomValues random(33);
  const std::vector<Value> parameters = {Value::integer(500)};
  const StatementContext context{.parameters = parameters};
  for (int round = 0; round < 300; ++round) {
    ChangingTable table(random);
    for (int step = 0; step < 20; ++step) random.below(4) == 0 ? table.add_column() : table.insert_row();
    if (table.entries().empty()) continue;
    const TableSchema& schema = table.schema();
    for (int condition = 0; condition < 30; ++condition) {
      const Expr where = RandomConditions(random, table).any();
      const Expr bound = bind_to_run(where, schema, context);
      for (const ChangingTable::Entry& entry : table.entries()) {
        const Row row = table.expected(entry);
        const auto outcome_of = [&](const Expr& expr) {
          return outcome([&] {
            return is_true(eval_expr(expr, {.statement = context, .scope = table_scope(schema), .row = row}));
          });
        };
        ASSERT_EQ(outcome_of(bound), outcome_of(where)) << expr_to_sql(where);
      }
    }
  }
}

TableSchema typed_table() {
  using enum ValueTag;
  TableSchema table{.name = "t", .primary_key = {0}};
  const std::pair<const char*, DataType> columns[] = {{"id", Integer},    {"x", Integer},    {"name", Text},
                                                      {"loose", Text},    {"d", Date},       {"i", Interval},
                                                      {"v", {Vector, 2}}, {"late", Integer}, {"doc", Jsonb}};
  for (const auto& [name, type] : columns) {
    const auto position = static_cast<ColumnPosition>(table.columns.size());
    table.columns.push_back({.name = name, .data_type = type, .position = position});
  }
  table.columns[3].collation = Collation::NoCase;
  table.columns[7].default_value = StoredExpr{parse_stored_expression("random()")};
  table.compute_layout();
  return table;
}

TEST(SimpleCondition, ComparesAStoredColumnWithConstantsOfItsKind) {
  const TableSchema table = typed_table();
  const std::vector<Value> parameters = {Value::integer(5)};
  const StatementContext context{.parameters = parameters};
  const auto is_simple = [&](const char* where) {
    return is_simple_condition(parse_stored_expression(where), table, context);
  };
  for (const char* where : {"x = 5", "5 > id", "x + 1 > 5", "$1 <= x - 2", "name <> 'a'", "d >= '2024-01-01'",
                            "d - 1 = '2024-01-01'", "x BETWEEN 1 AND 5", "x NOT BETWEEN 1.5 AND 5"})
    EXPECT_TRUE(is_simple(where)) << where;
  for (const char* where : {"x = NULL", "x = $2", "x = id", "t.x = 1", "x = 1 AND id = 1", "name = 5",
                            "name + 1 > 5", "loose = 'a'", "d = 'someday'", "i = 1", "v = '[1,2]'",
                            "late = 7", "1 + x = 5", "x BETWEEN 1 AND id", "doc @> '{}'"})
    EXPECT_FALSE(is_simple(where)) << where;
}

}  // namespace
}  // namespace vorlane
