#include "sql/executor/select/select_from_table.h"

#include <gtest/gtest.h>

#include "sql/executor/stored_table.h"
#include "sql/parser/parse.h"
#include "sql/planner/table_select.h"
#include "sql/value/value_text.h"
#include "txn/visit_scope.h"

namespace vorlane {
namespace {

// Rows 1 to 100 with a = 100 - id and b = id % 10.
StoredTable make_table() {
  TableSchema schema{.name = "t", .primary_key = {0}};
  for (const char* name : {"id", "a", "b"})
    schema.columns.push_back({.name = name,
                              .data_type = ValueTag::Integer,
                              .position = static_cast<ColumnPosition>(schema.columns.size())});
  schema.indexes = {
      IndexDef::for_columns("x_a", std::vector<ColumnPosition>{1}, {}, false),
      IndexDef::for_columns("x_b", std::vector<ColumnPosition>{2}, {}, false),
  };
  StoredTable table(std::move(schema));
  for (int64_t id = 1; id <= 100; ++id)
    table.insert({Value::integer(id), Value::integer(100 - id), Value::integer(id % 10)});
  return table;
}

TEST(SelectFromTable, ReadsNoMoreThanItNeeds) {
  StoredTable table = make_table();
  const struct {
    const char *sql, *result;
    uint64_t visits;  // of entries of the table and its indexes, but for those that are looked up by key
  } cases[] = {
      {"SELECT id FROM t LIMIT 3 OFFSET 2", "3 4 5", 5},
      {"SELECT * FROM t WHERE b = 7 ORDER BY id LIMIT 2", "7 93 7 17 83 7", 2},
      {"SELECT id FROM t ORDER BY id LIMIT 2", "1 2", 2},
      {"SELECT id FROM t ORDER BY id DESC LIMIT 2", "100 99", 2},
      {"SELECT id FROM t WHERE id < 50 AND a > 52 ORDER BY id DESC LIMIT 2", "47 46", 4},
      {"SELECT id FROM t WHERE b = 7 ORDER BY id DESC LIMIT 2", "97 87", 2},
      {"SELECT new.a FROM t AS new WHERE new.id = 7", "93", 0},
      {"SELECT id FROM t ORDER BY a LIMIT 2", "100 99", 2},
      {"SELECT id FROM t WHERE a < 3", "100 99 98", 4},
      {"SELECT id FROM t WHERE a < 3 LIMIT 1", "100", 1},
      {"SELECT id FROM t WHERE a < 3 ORDER BY id LIMIT 1", "98", 4},
      {"SELECT id FROM t WHERE a BETWEEN 0 AND 2", "98 99 100", 4},
      {"SELECT count(*), max(a) FROM t WHERE id > 90 LIMIT 1", "10 9", 10},
      {"SELECT DISTINCT b FROM t WHERE id < 13 LIMIT 2", "1 2", 12},
      {"SELECT a + b FROM t WHERE id IN (2, 1, 200, 1)", "100 100", 0},
      {"SELECT a FROM t WHERE id IN ()", "", 0},
      {"SELECT id FROM t WHERE id IN (1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13) AND b = 3", "3 13", 15},
      {"SELECT id FROM t ORDER BY b LIMIT 0", "", 0},
  };
  for (const auto& [sql, result, visits] : cases) {
    const Statement statement = parse_sql(sql, TextOrigin::User);
    const VisitScope scope(*table.txn);
    const TableSelect plan(table.schema, *statement.as<SelectQuery>()->body.as<SelectStmt>(), {});
    const Relation found = select_from_table(*table.txn, plan, table.context);
    std::string text;
    for (const Row& row : found.rows.to_rows())
      for (const Value& value : row) text += (text.empty() ? "" : " ") + value_to_display(value);
    EXPECT_EQ(text, result) << sql;
    EXPECT_EQ(scope.count(), visits) << sql;
  }
}

TEST(SelectFromTable, FetchesALongRowOnlyForItsValues) {
  StoredTable table({.name = "t",
                     .columns = {{.name = "id", .data_type = ValueTag::Integer},
                                 {.name = "body", .data_type = ValueTag::Text, .position = 1}},
                     .primary_key = {0}});
  table.insert({Value::integer(1), Value::text(std::string(50'000, 'x'))});
  table.insert({Value::integer(2), Value::text("short")});
  table.txn->limits.budget = std::make_shared<ReadBudget>(1000, 1000);
  const auto count_rows = [&](const char* sql) {
    const Statement statement = parse_sql(sql, TextOrigin::User);
    const TableSelect plan(table.schema, *statement.as<SelectQuery>()->body.as<SelectStmt>(), {});
    return select_from_table(*table.txn, plan, table.context).rows.size();
  };
  for (const char* sql :
       {"SELECT count(*) FROM t", "SELECT id FROM t WHERE id = 1", "SELECT * FROM t WHERE id % 2 = 0"})
    EXPECT_EQ(count_rows(sql), 1) << sql;
  EXPECT_THROW(count_rows("SELECT body FROM t WHERE id = 1"), StorageError);
}

}  // namespace
}  // namespace vorlane
