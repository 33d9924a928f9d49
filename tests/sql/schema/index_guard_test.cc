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

}  // namespace
}  // namespace vorlane
