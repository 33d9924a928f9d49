#include "sql/schema/index_guard.h"

#include <gtest/gtest.h>

#include "core/builder.h"
#include "sql/connection/connection.h"

namespace vorlane {
namespace {

// A guard keeps older versions from writing to the table, so only what they understand otherwise may have
// one.
TEST(IndexGuard, StandsWhereAnExpressionHasChangedItsMeaning) {
  Connection connection{DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
                            .create_in_memory()};
  connection.execute(
      "CREATE TABLE film (id INTEGER PRIMARY KEY, title TEXT, seen BOOLEAN, meta JSONB, "
      "good INTEGER AS (CASE WHEN meta -> 'stars' > '3'::JSONB THEN id END) VIRTUAL)");
  using enum IndexState;
  const struct {
    IndexState least;
    const char* definition;
  } cases[] = {
      {Current, "(id) WHERE meta -> 'stars' > '3'::JSONB"},
      {Current, "(id) WHERE seen = 1 AND meta #> '{a,b}' <= meta"},
      {Current, "(id) WHERE TO_JSONB(id) BETWEEN '1'::JSONB AND '5'::JSONB"},
      {Current, "(id) WHERE JSON_QUERY(title::JSON, '$.stars') > '3'::JSONB"},
      {Current, "(id) WHERE meta - 'a' < ANY (ARRAY['{}'::JSONB])"},
      {Current, "((GREATEST(COALESCE(meta, '1'::JSONB), '2'::JSONB)::TEXT))"},
      {Current, "((good::TEXT))"},

      {Bytewise, "(id) WHERE seen = 1"},

      {Outdated, "(id, title, seen, meta)"},
      {Outdated, "(id) WHERE meta -> 'seen' = 'true'::JSONB AND meta IN ('1'::JSONB, '2'::JSONB)"},
      {Outdated, "(id) WHERE meta ->> 'from' < meta ->> 'to' AND meta -> 'stars' > 3"},
      {Outdated, "(id) WHERE JSONB_ARRAY_LENGTH(meta -> 'actors') > 2 AND title || 'a' < title || 'b'"},
      {Outdated, "((LENGTH(title) > ABS(id))::TEXT)"},
  };
  for (const auto& [least, definition] : cases) {
    connection.execute(std::string("CREATE INDEX i ON film ") + definition);
    const TablePtr table = connection.table_schema("film");
    EXPECT_EQ(least_state(*table, table->indexes[0]), least) << definition;
    connection.execute("DROP INDEX i");
  }
}

// An older version may know one guard and not the other, and rewrites the record when a column is added.
TEST(IndexGuard, TellsWhatOlderVersionsMadeOfAnIndex) {
  using enum IndexState;
  const std::string sql = "a > '9'::JSONB", ours = with_guard({sql, Current});
  const auto inner = ours.substr(ours.find("CASE", 1), ours.rfind(" ELSE") - ours.find("CASE", 1));
  const std::pair<std::string, IndexState> cases[] = {
      {sql, Outdated},  {with_guard({sql, Bytewise}), Bytewise}, {ours, Current},
      {inner, Current}, {with_guard({inner, Failed}), Failed},   {with_guard({inner, Kept}), Kept},
  };
  for (const auto& [stored, state] : cases) {
    EXPECT_EQ(without_guard(stored).sql, sql) << stored;
    EXPECT_EQ(without_guard(stored).state, state) << stored;
  }
  EXPECT_TRUE(ours.starts_with("CASE WHEN TRUE = 1 THEN ")) << ours;
}

}  // namespace
}  // namespace vorlane
