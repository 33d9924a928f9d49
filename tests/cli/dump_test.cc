#include "cli/dump/dump.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <limits>

#include "base/ascii.h"
#include "base/hex.h"
#include "cli/output.h"
#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/encoding/row_codec.h"
#include "sql/parser/keywords.h"
#include "sql/schema/catalog_save.h"
#include "sql/schema/table_schema.h"
#include "support/random_value.h"

namespace vorlane {
namespace {

class Dump : public testing::Test {
 protected:
  static std::shared_ptr<DatabaseCore> make_database() {
    return DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
        .create_in_memory();
  }

  static std::vector<std::string> stored_rows(Connection& connection, const std::string& table) {
    std::vector<std::string> rows;
    connection.for_each_row(fmt::format("SELECT * FROM \"{}\"", table), {}, [&](Row& row) {
      std::string bytes;
      encode_row(row, bytes);
      rows.push_back(to_hex(bytes));
    });
    return rows;
  }

  void expect_restored(const std::string& table) {
    Output dump;
    ASSERT_TRUE(write_dump(original, {&table, 1}, dump)) << dump.text();
    const ScriptOutcome outcome = restored.execute_script(dump.text());
    if (restored.in_transaction()) restored.execute("ROLLBACK");
    ASSERT_FALSE(outcome.error) << table << ": " << outcome.error->what();
    const auto before = stored_rows(original, table), after = stored_rows(restored, table);
    ASSERT_EQ(after.size(), before.size());
    for (size_t i = 0; i < before.size(); ++i) ASSERT_EQ(after[i], before[i]) << table;
  }

  Connection original{make_database()}, restored{make_database()};
};

template <class Number>
std::vector<Number> ends_of() {
  using Limits = std::numeric_limits<Number>;
  return {Limits::lowest(),    Limits::lowest() + 1, Limits::max() - 1,   Limits::max(),
          Limits::min(),       Limits::denorm_min(), -Number(0),          Limits::infinity(),
          -Limits::infinity(), Limits::quiet_NaN(),  -Limits::quiet_NaN()};
}

TEST_F(Dump, KeepsTheBytesOfEveryValue) {
  using T = ValueTag;
  RandomValues random(7);
  std::vector<Value> values;
  for (const T tag : {T::Integer, T::Real, T::Text, T::Blob, T::Boolean, T::Time, T::Date, T::Timestamp,
                      T::Interval, T::Json})
    for (int i = 0; i < 1000; ++i) values.push_back(random.value(tag));
  for (const double end : ends_of<double>()) values.push_back(Value::real(end));
  for (const float end : ends_of<float>()) values.push_back(Value::vector({&end, 1}));
  for (const int64_t end : ends_of<int64_t>()) {
    const auto short_end = static_cast<int32_t>(end >> 32);
    values.insert(values.end(), {Value::integer(end), Value::timestamp(end), Value::date(short_end),
                                 Value::date(short_end ^ 1), Value::interval({short_end, short_end, end})});
  }
  const std::vector<Row> computed = original.query_rows(R"(
      SELECT '{"b": 1.0, "a''": [-0.0, 1e300, 18446744073709551615, "\n"]}'::jsonb, ' [1.50,  "\u0000"] '::json,
             TO_JSONB('{"\u0000": "it''s \\u0000"}'::json),
             SETWEIGHT(TO_TSVECTOR('it''s two cats, two'), 'A'), TO_TSQUERY('!(cat:*B | dog) <2> bird'))");
  values.insert(values.end(), computed[0].begin(), computed[0].end());

  for (size_t id = 0; id < values.size(); ++id) {
    const DataType type = values[id].data_type();
    original.execute(fmt::format("CREATE TABLE IF NOT EXISTS of_{} (id INT PRIMARY KEY, v {})",
                                 tag_name(type.tag), type.to_string()));
    original.execute(fmt::format("INSERT INTO of_{} VALUES ({}, $1)", tag_name(type.tag), id),
                     {&values[id], 1});
  }
  for (const std::string& table : original.tables()) expect_restored(table);
}

TEST_F(Dump, FailsRatherThanWriteWhatCannotBeRestored) {
  const char* const no_type = "no table can hold the values of column 'v'";
  const struct {
    std::string name, script, reason;
  } cases[] = {
      {"a", "CREATE MATERIALIZED VIEW a AS SELECT 1 AS id, ARRAY[1] AS v", no_type},
      {"b", "CREATE MATERIALIZED VIEW b AS SELECT 1 AS id, 'one' AS v UNION ALL SELECT 2, 2", no_type},
      {"c", "CREATE VIEW c AS SELECT 1; CREATE TABLE t (id INT PRIMARY KEY); ALTER TABLE t RENAME TO c",
       "a view of the same name hides its rows"},
  };
  for (const auto& [name, script, reason] : cases) {
    ASSERT_FALSE(original.execute_script(script).error);
    Output dump;
    EXPECT_FALSE(write_dump(original, {&name, 1}, dump));
    EXPECT_EQ(dump.text(),
              fmt::format("BEGIN TRANSACTION;\n-- Error dumping {}: {}\nCOMMIT;\n", name, reason));
  }
}

TEST_F(Dump, SaysWhatATableIsWithout) {
  const struct {
    std::string name, definition, kinds;
  } cases[] = {
      {"whole", "TABLE whole (id INTERVAL PRIMARY KEY, v INT NOT NULL, CONSTRAINT once UNIQUE (v))", ""},
      {"a", "TABLE a (id INT PRIMARY KEY, v INT DEFAULT 1)", "defaults"},
      {"b", "TABLE b (id INT PRIMARY KEY, v INT CHECK (v > 0))", "CHECKs"},
      {"c", "TABLE c (id INT PRIMARY KEY, v INT, CONSTRAINT more CHECK (v > id))", "CHECKs"},
      {"d", "TABLE d (id INT PRIMARY KEY, up INT REFERENCES d)", "foreign keys"},
      {"e", "TABLE e (id INT PRIMARY KEY, v INT GENERATED ALWAYS AS (id + 1) VIRTUAL)",
       "expressions of generated columns"},
      {"f", "TABLE f (id INT PRIMARY KEY, v TEXT COLLATE NOCASE) STRICT", "collations, STRICT"},
      {"g", "MATERIALIZED VIEW g AS SELECT 1 AS id", "query of the materialized view"},
      {"memory_atoms_d4_cosine_enc", "TABLE memory_atoms_d4_cosine_enc (id INT PRIMARY KEY, sealed BLOB)",
       "keys of encrypted memories"},
  };
  for (const auto& [name, definition, kinds] : cases) {
    original.execute("CREATE " + definition);
    Output dump;
    ASSERT_TRUE(write_dump(original, {&name, 1}, dump));
    const std::string comment = kinds.empty() ? "" : fmt::format("-- Without: {}\n", kinds);
    const std::string beginning = fmt::format("BEGIN TRANSACTION;\n{}CREATE TABLE {} (\n", comment, name);
    EXPECT_EQ(dump.text().substr(0, beginning.size()), beginning);
  }
}

// Rows have come to collide in one index, and in the other they may where the clocks go otherwise.
TEST_F(Dump, GivesBackRowsThatCollideInAnIndex) {
  const auto database = make_database();
  Connection connection(database);
  const ScriptOutcome made = connection.execute_script(R"(
      CREATE TABLE visit (id INT PRIMARY KEY, at TIMESTAMP, place TEXT);
      CREATE UNIQUE INDEX by_day ON visit ((DATE_TRUNC('day', at, 'America/Vancouver')));
      CREATE INDEX by_place ON visit (place);
      CREATE UNIQUE INDEX by_time ON visit (at);
      INSERT INTO visit VALUES (1, '2026-01-02', 'Rome'), (2, '2026-01-03', 'Rome'))");
  ASSERT_FALSE(made.error) << made.error->what();
  TableSchema table = *connection.table_schema("visit");
  table.indexes[1].unique = true;
  table.indexes[1].state = IndexState::Failed;
  auto txn = database->begin_write();
  save_table_schema(*txn, table);
  commit(std::move(txn));
  connection.refresh_catalog();

  Output dump;
  ASSERT_TRUE(write_dump(connection, {&table.name, 1}, dump));
  const ScriptOutcome outcome = restored.execute_script(dump.text());
  ASSERT_TRUE(outcome.error);
  EXPECT_STREQ(outcome.error->what(), "unique constraint violated on index 'by_place'");
  EXPECT_EQ(stored_rows(restored, "visit"), stored_rows(connection, "visit"));
  EXPECT_TRUE(dump.text().ends_with(R"(COMMIT;
CREATE UNIQUE INDEX by_day ON visit ((DATE_TRUNC('day', at, 'America/Vancouver')));
CREATE UNIQUE INDEX by_place ON visit (place);
)")) << dump.text();
}

TEST_F(Dump, KeepsEveryKeywordAsAName) {
  for (size_t i = 1; i < kKeywordCount; ++i) {
    const std::string name = ascii_lower(keyword_text(static_cast<Keyword>(i)));
    const ScriptOutcome made = original.execute_script(fmt::format(
        R"(CREATE TABLE "{0}" ("{0}" INT PRIMARY KEY); CREATE INDEX "{0}" ON "{0}" ("{0}"); INSERT INTO "{0}" VALUES (1))",
        name));
    ASSERT_FALSE(made.error) << made.error->what();
    expect_restored(name);
    if (const TablePtr table = restored.table_schema(name)) {
      EXPECT_TRUE(table->indexes.at(0).keys == original.table_schema(name)->indexes.at(0).keys) << name;
    }
  }
}

}  // namespace
}  // namespace vorlane
