#include "sql/schema/system_rules.h"

#include <gtest/gtest.h>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/schema/schema_record.h"

namespace vorlane {
namespace {

class SystemRules : public testing::Test {
 protected:
  SystemRules() {
    connection_.execute(R"(
        CREATE TABLE visit (
          id INTEGER PRIMARY KEY, said TEXT, at TIMESTAMP, day DATE, meta JSONB,
          moment TIMESTAMP AS (said) VIRTUAL,
          timed INTEGER AS (CASE WHEN moment IS NOT NULL THEN id END) VIRTUAL,
          tomorrow TIMESTAMP AS (at + INTERVAL '1 day') VIRTUAL,
          kept TIMESTAMP AS (said::TIMESTAMP) STORED,
          since TIMESTAMP DEFAULT '2026-12-20 12:00 Asia/Tokyo',
          until TIMESTAMP DEFAULT ('2026-12-20 12:00 ' || 'Asia/Tokyo'),
          model TEXT DEFAULT 'gpt-4-turbo [new]-preview',
          written TIMESTAMP DEFAULT NOW()))");
  }

  // With a single index, over these keys and rows.
  TableSchema table_with(const std::string& definition) {
    connection_.execute("CREATE INDEX i ON visit " + definition);
    const TableSchema table = *connection_.table_schema("visit");
    connection_.execute("DROP INDEX i");
    return table;
  }

  Connection connection_{
      DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
          .create_in_memory()};
};

TEST_F(SystemRules, MatterWhereATextMayNameAZoneOrAPathAsksForLetters) {
  const struct {
    bool follows;
    const char* definition;
  } cases[] = {
      {true, "((DATE_TRUNC('day', at, 'America/Vancouver')))"},
      {true, "((said::TIMESTAMP::TEXT))"},
      {true, "((DATETIME(said)))"},
      {true, "((DATETIME(STRFTIME('%Y-%m-%d %H:%M Asia/Tokyo', at))))"},
      {true, "((CAST(meta->>'at' AS TIMESTAMP)))"},
      {true, "((moment::TEXT))"},
      {true, "((timed + 1))"},
      {true, "(since)"},
      {true, "(until)"},
      {true, "(id) WHERE at > TIMESTAMP '2026-12- 5 12:00 Asia/Tokyo'"},
      {true, "(id) WHERE at BETWEEN '20261220T1200[Japan]' AND '2027-01-01'"},
      {true, "(id) WHERE at IN (said)"},
      {true, "((CASE at WHEN said THEN id END))"},
      {true, "((GREATEST(at, said)::TEXT))"},
      {true, "((JSON_VALUE(meta, '$.at.timestamp()')))"},
      {true, R"((id) WHERE meta @? '$ ? (@.name like_regex "^\\p{Lu}")')"},

      {false, "(at, said, day, kept, model, written)"},
      {false, "((tomorrow::TEXT))"},
      {false, "((LOWER(said)))"},
      {false, "((SUBSTR(said, INSTR(said, '@') + 1)))"},
      {false, "((SUBSTR(said, -4)))"},
      {false, "((DATE_TRUNC('day', at)))"},
      {false, "((CAST(day AS TIMESTAMP)))"},
      {false, "((JSON_VALUE(meta, '$.date[0].time')))"},
      {false,
       "(id) WHERE at > '2026-12-20 12:00:00' AND said = 'in 2 days' AND EXTRACT(YEAR FROM at) < 2030"},
      {false, "(id) WHERE at >= TIMESTAMP '2026-12-20T12:00:00Z' AND LENGTH(said) > 5 AND day > said"},
  };
  for (const auto& [follows, definition] : cases) {
    const TableSchema table = table_with(definition);
    EXPECT_EQ(follows_system_rules(table, table.indexes[0]), follows) << definition;
    EXPECT_EQ(encode_table_schema(table).ends_with(system_rules()), follows) << definition;
  }
}

TEST_F(SystemRules, TellWhichEntriesAreWorthSomething) {
  TableSchema table = table_with("((moment::TEXT))");
  for (const IndexState state : {IndexState::Current, IndexState::Failed, IndexState::Kept}) {
    table.indexes[0].state = state;
    const std::string record = encode_table_schema(table);
    std::string of_others = record;
    of_others.back() ^= 1;
    const std::string without = record.substr(0, record.size() - system_rules().size() - 2);
    for (const std::string& bytes : {record, of_others, without}) {
      const TableSchema read = decode_table_schema(bytes);
      // It stays so until somebody makes it anew.
      for (const TableSchema& seen : {read, decode_table_schema(encode_table_schema(read))}) {
        EXPECT_EQ(seen.indexes[0].state, state);
        EXPECT_EQ(seen.indexes[0].is_outdated(), bytes != record);
      }
    }
  }
}

}  // namespace
}  // namespace vorlane
