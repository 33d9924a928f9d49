#include "sql/executor/select/block.h"

#include <gtest/gtest.h>

#include "sql/executor/run_block.h"
#include "sql/parser/parse.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

Value integer(int64_t value) { return Value::integer(value); }
Value text(const char* value) { return Value::text(value); }

const std::vector<SourceColumn> kColumns = {
    {"a", ValueTag::Integer}, {"name", ValueTag::Text, Collation::NoCase}, {"x", ValueTag::Real}};

std::vector<Row> example_rows() {
  return {{integer(3), text("b"), Value::real(1.5)},
          {integer(1), text("B"), Value()},
          {integer(2), text("a"), Value::real(2)},
          {integer(1), text("c"), Value::real(-1)},
          {Value(), text("a "), Value::real(0)}};
}

// The result as one text: "a|b / 1|x / 2|y", or the error.
std::string select(const std::string& sql, const BatchProducer& produce) {
  const StatementContext context;
  try {
    const Statement statement = parse_sql(sql, TextOrigin::User);
    const SelectStmt& block = *statement.as<SelectQuery>()->body.as<SelectStmt>();
    const Relation result = run_block(block, kColumns, produce, context);
    std::string shown;
    for (const SourceColumn& column : result.columns) shown += (shown.empty() ? "" : "|") + column.name;
    for (const Row& row : result.rows.to_rows()) {
      shown += " /";
      for (size_t i = 0; i < row.size(); ++i) shown += (i == 0 ? " " : "|") + value_to_display(row[i]);
    }
    return shown;
  } catch (const std::exception& error) {
    return error.what();
  }
}

std::string select(const std::string& sql, std::vector<Row> rows) {
  return select(sql, batches_of(ColumnRows(kColumns.size(), std::move(rows))));
}

// Hands on the rows one by one, in the same memory.
BatchProducer one_by_one(const std::vector<Row>& rows) {
  return [&rows](const BatchSink& sink) {
    ColumnRows one(kColumns.size());
    for (Row row : rows) {
      one.clear();
      one.append_row(row);
      if (!one.hand_to(sink)) return;
    }
  };
}

TEST(SelectRows, MakesOfThemWhatTheBlockSays) {
  const struct {
    const char *sql, *result;
  } cases[] = {
      {"SELECT * FROM t WHERE x > 0", "a|name|x / 3|b|1.5 / 2|a|2.0"},
      {"SELECT x, a FROM t WHERE a = 1", "x|a / NULL|1 / -1.0|1"},
      {"SELECT a, a + 1 AS next FROM t LIMIT 1", "a|next / 3|4"},
      {"SELECT a FROM t ORDER BY a", "a / NULL / 1 / 1 / 2 / 3"},
      {"SELECT a FROM t ORDER BY a DESC", "a / 3 / 2 / 1 / 1 / NULL"},
      {"SELECT a FROM t ORDER BY a DESC NULLS FIRST LIMIT 2", "a / NULL / 3"},
      {"SELECT name FROM t ORDER BY name, x DESC", "name / a / a  / b / B / c"},
      {"SELECT -a AS n FROM t ORDER BY n LIMIT 2 OFFSET 1", "n / -3 / -2"},
      {"SELECT a FROM t ORDER BY x LIMIT 0", "a"},
      {"SELECT a FROM t OFFSET 9", "a"},
      {"SELECT DISTINCT name FROM t", "name / b / a / c / a "},
      {"SELECT DISTINCT a FROM t ORDER BY name DESC LIMIT 2", "a / 3 / 1"},
      {"SELECT a FROM t ORDER BY 2", "invalid value: ORDER BY position 2 out of range"},
      {"SELECT a FROM t LIMIT 'x'", "type mismatch: expected INTEGER, got TEXT"},

      {"SELECT COUNT(*), COUNT(x), SUM(a), AVG(a), MIN(name), MAX(x) FROM t",
       "COUNT(*)|COUNT(x)|SUM(a)|AVG(a)|MIN(name)|MAX(x) / 5|4|7|1.75|a|2.0"},
      {"SELECT a, COUNT(*) AS n FROM t GROUP BY a", "a|n / NULL|1 / 1|2 / 2|1 / 3|1"},
      {"SELECT name, SUM(x) FROM t GROUP BY name ORDER BY 2 DESC",
       "name|SUM(x) / a|2.0 / b|1.5 / a |0.0 / c|-1.0"},
      {"SELECT a % 2 AS odd, COUNT(*) FROM t GROUP BY odd HAVING COUNT(*) > 1", "odd|COUNT(*) / 1|3"},
      {"SELECT a AS k, SUM(x) AS total FROM t GROUP BY 1 HAVING total > 0 ORDER BY total",
       "k|total / 3|1.5 / 2|2.0"},
      {"SELECT COUNT(DISTINCT a), SUM(DISTINCT a), COUNT(*) FILTER (WHERE x > 0) FROM t",
       "COUNT(DISTINCT a)|SUM(DISTINCT a)|COUNT(*) FILTER (WHERE x > 0) / 3|6|2"},
      {"SELECT JSON_AGG(a), JSON_OBJECT_AGG(name, a) FROM t WHERE a > 1",
       "JSON_AGG(a)|JSON_OBJECT_AGG(name, a) / [3,2]|{\"a\":2,\"b\":3}"},
      {"SELECT COUNT(*), SUM(a), MAX(name) FROM t WHERE FALSE", "COUNT(*)|SUM(a)|MAX(name) / 0|NULL|NULL"},
      {"SELECT a, COUNT(*) FROM t WHERE FALSE GROUP BY a", "a|COUNT(*)"},
      {"SELECT * FROM t GROUP BY a", "unsupported: SELECT * with GROUP BY"},
      {"SELECT a FROM t GROUP BY 2", "invalid value: GROUP BY position 2 out of range"},
      {"SELECT a / 2 AS half, MAX(x) - MIN(x), x FROM t GROUP BY half ORDER BY AVG(x) DESC, COUNT(a)",
       "half|MAX(x) - MIN(x)|x / 1|0.5|1.5 / NULL|0.0|0.0 / 0|0.0|NULL"},
      {"SELECT SUM(name) FROM t", "type mismatch: expected numeric, got TEXT"},
      {"SELECT missing FROM t", "column 'missing' not found"},
  };
  const std::vector<Row> rows = example_rows();
  for (const auto& [sql, result] : cases) {
    EXPECT_EQ(select(sql, rows), result) << sql;
    EXPECT_EQ(select(sql, one_by_one(rows)), result) << sql;
  }
}

TEST(SelectRows, AsksForNoMoreRowsThanItNeeds) {
  const struct {
    const char* sql;
    int asked;
  } cases[] = {
      {"SELECT a FROM t LIMIT 2", 2},
      {"SELECT a FROM t WHERE a = 1 LIMIT 1 OFFSET 1", 4},
      {"SELECT a FROM t ORDER BY a LIMIT 1", 5},
      {"SELECT DISTINCT a FROM t LIMIT 3", 3},
      {"SELECT COUNT(*) FROM t LIMIT 1", 5},
  };
  const std::vector<Row> rows = example_rows();
  for (const auto& [sql, asked] : cases) {
    int count = 0;
    const BatchProducer counted = [&](const BatchSink& sink) {
      one_by_one(rows)([&](Batch& row) {
        ++count;
        return sink(row);
      });
    };
    select(sql, counted);
    EXPECT_EQ(count, asked) << sql;
  }
}

// A small LIMIT over many rows takes another way than sorting them all, and must come to the same.
TEST(SelectRows, SortsAFewAsItSortsAll) {
  std::vector<Row> rows;
  uint64_t state = 1;
  for (int i = 0; i < 20'000; ++i) {
    state = state * 6364136223846793005 + 1442695040888963407;
    const auto key = static_cast<int64_t>(state >> 40) % 500;
    rows.push_back({key % 50 == 0 ? Value() : integer(key), Value::text(std::to_string(key * key % 77)),
                    Value::real(static_cast<double>(i))});
  }
  for (const std::string order : {"a", "a DESC", "name", "name DESC, a", "x DESC", "a + 0.5"}) {
    const std::string all = select("SELECT x FROM t ORDER BY " + order, rows);
    const std::string few = select("SELECT x FROM t ORDER BY " + order + " LIMIT 30", rows);
    EXPECT_EQ(all.substr(0, few.size()), few) << order;
    EXPECT_EQ(select("SELECT x FROM t ORDER BY " + order + " LIMIT 30", one_by_one(rows)), few) << order;
  }
}

}  // namespace
}  // namespace vorlane
