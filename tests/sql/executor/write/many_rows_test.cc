#include <fmt/format.h>
#include <gtest/gtest.h>

#include <map>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/eval/shortcuts.h"
#include "support/failure.h"
#include "support/faults.h"
#include "support/temporary_folder.h"
#include "support/without.h"
#include "txn/tree/cursor.h"
#include "txn/whole_file/integrity.h"

namespace vorlane {
namespace {

// Statements that change thousands of rows, alone and in transactions with savepoints.
class Statements {
 public:
  explicit Statements(unsigned seed) : random_(seed) {}

  std::string next() {
    const auto sql = [&](fmt::string_view form) {
      return fmt::vformat(form, fmt::make_format_args(a_ = pick(3000), b_ = pick(3000), c_ = pick(11) + 2));
    };
    switch (pick(26)) {
      case 0:
        return sql(
            "INSERT INTO item SELECT id + {0} * 7, code + {1} * 7, kind + 1, name, words, NULL FROM item "
            "WHERE id % {2} <> 0");
      case 1:
      case 2:
        return sql(
            "INSERT INTO item WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < "
            "{0}) SELECT {1} * 100000 + i * 7919 % 100000, nullif({1} * 100000 + i, 7), i * 31 % {2}, "
            "'Name' || i % 97, 'one w' || i % 5 || ' w' || i % {2}, i % 4 FROM n");
      case 3:
        return sql("UPDATE item SET code = code + {2} - 5, kind = (kind * 3 + 1) % 11 WHERE id % {2} <> 1");
      case 4:
        return sql(
            "UPDATE item SET kind = (SELECT count(*) FROM item o WHERE o.id < item.kind * {0}) WHERE code "
            "> {1}");
      case 5:
        return sql(
            "UPDATE item SET words = 'w' || ({2} + kind) % 5 || ' more', name = lower(name) WHERE kind < "
            "{2}");
      case 6:
        return sql("UPDATE item SET id = id - 1 - {0} % 2 * 1000");
      case 7:
        return sql("DELETE FROM item WHERE kind = {2} OR code % 10 = {2}");
      case 8:
        return sql("DELETE FROM item WHERE id % 4 = {0} % 4");
      case 9:
        return sql("DELETE FROM owner WHERE id = {2} % 5");
      case 10:
        return "INSERT INTO owner VALUES (0, ''), (1, 'x'), (2, ''), (3, '') ON CONFLICT DO NOTHING";
      case 11:
        return sql(
            "INSERT INTO item SELECT id + {0} % 2, code + {2} % 3, kind, name, 'again', owner FROM item ON "
            "CONFLICT (id) DO UPDATE SET kind = excluded.kind + 1, words = excluded.words");
      case 12:
        return sql(
            "INSERT INTO item SELECT id + {0} % 3, code, kind, name, words, owner FROM item ON CONFLICT DO "
            "NOTHING");
      case 13:
        return "UPDATE owner SET note = note || 'x'";
      case 14:
        return sql("INSERT INTO scratch SELECT id, words FROM item WHERE kind > {2}");
      case 15:
        return sql("DELETE FROM scratch WHERE id > {0}");
      case 16:
        return "REFRESH MATERIALIZED VIEW kinds";
      case 17:
        return "CREATE INDEX late ON item (words, kind)";
      case 18:
        return "DROP INDEX late";
      case 19:
      case 20:
        return "SAVEPOINT s";
      case 21:
        return "ROLLBACK TO s";
      case 22:
        return "ROLLBACK";
      case 23:
      case 24:
        return "COMMIT";
      default:
        return "BEGIN";
    }
  }

  unsigned pick(unsigned count) { return random_() % count; }

 private:
  std::mt19937 random_;
  unsigned a_, b_, c_;
};

const char* const kTables[] = {
    "CREATE TABLE owner (id INTEGER PRIMARY KEY, note TEXT)",
    "INSERT INTO owner VALUES (0, ''), (1, ''), (2, ''), (3, '')",
    "CREATE TABLE item (id INTEGER PRIMARY KEY, code INTEGER UNIQUE, kind INTEGER, name TEXT COLLATE NOCASE, "
    "words TEXT, owner INTEGER REFERENCES owner (id) ON DELETE CASCADE)",
    "CREATE INDEX by_owner ON item (owner)",
    "CREATE INDEX by_kind ON item (kind, name) WHERE kind > 3",
    "CREATE INDEX by_name ON item (upper(name))",
    "CREATE INDEX by_words ON item USING fts (words)",
    "CREATE TABLE scratch (id INTEGER PRIMARY KEY, words TEXT)",
    "CREATE INDEX by_words2 ON scratch (words)",
    "CREATE TRIGGER noted AFTER UPDATE ON owner FOR EACH ROW WHEN (NEW.id = 1) BEGIN INSERT INTO item SELECT "
    "id + 1000000, NULL, kind, 'by trigger', words, 1 FROM item WHERE id % 2 = 0; END",
    "CREATE MATERIALIZED VIEW kinds AS SELECT kind, count(*) AS c FROM item GROUP BY kind",
};

using Entries = std::map<std::string, std::string>;

std::map<std::string, Entries> read_trees(DatabaseCore& database) {
  std::map<std::string, Entries> trees;
  const auto txn = database.begin_read();
  for (const std::string& name : txn->table_names()) {
    if (name == "_matviews" || name == "_triggers") continue;  // these say when something was made
    Cursor cursor(*txn, txn->open_tree(name).root);
    for (bool more = cursor.seek(""); more; more = cursor.next())
      trees[name].emplace_hint(trees[name].end(), cursor.key(), cursor.value());
  }
  return trees;
}

std::string outcome_of(Connection& connection, const std::string& sql) {
  std::string count = "done";
  const std::string failure = failure_of([&] {
    const auto result = connection.execute(sql);
    if (const auto* rows = std::get_if<RowsAffected>(&result)) count = std::to_string(rows->count);
  });
  return failure.empty() ? count : failure;
}

// Each index has the entries that a new one gets.
void expect_right_indexes(DatabaseCore& database, Connection& connection) {
  const auto trees = read_trees(database);
  for (const std::string sql : kTables) {
    if (!sql.starts_with("CREATE INDEX ")) continue;
    const size_t name = std::string_view("CREATE INDEX ").size();
    connection.execute("DROP INDEX " + sql.substr(name, sql.find(' ', name) - name));
    connection.execute(sql);
  }
  for (const auto& [name, entries] : read_trees(database))
    EXPECT_TRUE(name == "_schema" || trees.at(name) == entries) << name;
}

struct Recorded {
  std::vector<std::string> outcomes;
  std::map<std::string, Entries> trees;
};

Recorded run(unsigned seed, uint64_t kept_pages) {
  const auto database =
      DatabaseBuilder{
          .passphrase = to_secret("pass"), .kept_pages = kept_pages, .argon2_profile = Argon2Profile::Iot}
          .create_in_memory();
  Connection connection(database);
  for (const char* sql : kTables) connection.execute(sql);
  Recorded recorded;
  Statements statements(seed);
  for (int i = 0; i < 60; ++i) {
    const std::string sql = statements.next();
    const std::string outcome = outcome_of(connection, sql);
    recorded.outcomes.push_back(sql + ": " + outcome);
    const bool failed = outcome != "done" && outcome.find_first_not_of("0123456789") != std::string::npos;
    if (failed && connection.in_transaction() && outcome_of(connection, "ROLLBACK TO s") != "done")
      connection.execute("ROLLBACK");
  }
  if (connection.in_transaction()) outcome_of(connection, "COMMIT");
  recorded.trees = read_trees(*database);
  EXPECT_TRUE(integrity_check(database->txn_manager()).findings.empty());
  expect_right_indexes(*database, connection);
  return recorded;
}

TEST(ManyRows, ChangeInTheSameWayWhateverIsKeptInMemory) {
  for (unsigned seed = 1; seed <= 3 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    const Recorded expected = [&] {
      const Without order(Shortcuts::ordered_entries);
      return run(seed, 32'768);
    }();
    for (const uint64_t pages : {32'768, 30}) {
      SCOPED_TRACE(pages);
      const Recorded found = run(seed, pages);
      for (size_t i = 0; i < expected.outcomes.size(); ++i)
        ASSERT_EQ(found.outcomes[i], expected.outcomes[i]) << "statement " << i;
      for (const auto& [name, entries] : expected.trees) ASSERT_TRUE(found.trees.at(name) == entries) << name;
    }
  }
}

// A table of 200 rows on 50 leaves, in a file.
class SpillingStatements : public testing::Test {
 protected:
  SpillingStatements() {
    builder_.create();
    Connection connection(builder_.open());
    connection.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, n INTEGER, long TEXT)");
    connection.execute("CREATE INDEX by_n ON t (n)");
    connection.execute(
        "INSERT INTO t WITH RECURSIVE r(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM r WHERE i < 200) "
        "SELECT i, 0, $1 FROM r",
        std::vector{Value::text(std::string(1800, 'x'))});
  }

  // 200 zeros or 200 twos, the same in the table and in its index.
  static void expect_whole(DatabaseCore& database, Connection& connection, bool may_be_changed) {
    for (const char* read :
         {"SELECT sum(n), count(*) FROM t WHERE id > 0", "SELECT sum(n), count(*) FROM t WHERE n >= 0"}) {
      const Row found = connection.query_rows(read).at(0);
      const int64_t sum = found[0].as_integer();
      EXPECT_TRUE(sum == 0 || (may_be_changed && sum == 400)) << sum;
      EXPECT_EQ(found[1].as_integer(), 200);
    }
    EXPECT_TRUE(integrity_check(database.txn_manager()).findings.empty());
  }

  static void change(Connection& connection) {
    for (const char* sql : {"BEGIN", "UPDATE t SET n = n + 1", "SAVEPOINT s", "DELETE FROM t WHERE id > 90",
                            "ROLLBACK TO s", "UPDATE t SET n = (SELECT max(n) FROM t) + 1", "COMMIT"})
      connection.execute(sql);
  }

  const TemporaryFolder folder_;
  const DatabaseBuilder builder_{.path = folder_ / "db",
                                 .passphrase = to_secret("pass"),
                                 .kept_pages = 20,
                                 .argon2_profile = Argon2Profile::Iot};
};

TEST_F(SpillingStatements, AreDoneWhollyOrNotAtAllWhereverThePowerGoes) {
  const std::string before = read_file(builder_.path);
  std::shared_ptr<DatabaseCore> database;
  for_each_power_cut(
      [&] {
        write_file(builder_.path, before);
        database = builder_.open();
      },
      [&] {
        failure_of([&] {
          Connection connection(database);
          change(connection);
        });
        database.reset();
      },
      [&] {
        const auto opened = builder_.open();
        Connection connection(opened);
        expect_whole(*opened, connection, true);
      },
      {Loss(), {.contents = true, .torn_write = true}});
}

TEST_F(SpillingStatements, LeaveNothingOnAFullDisk) {
  bool failed = true;
  for (int n = 0; failed; n += 3) {
    const auto database = builder_.open();
    Connection connection(database);
    {
      const FailingCall fault(n);
      failure_of([&] { change(connection); });
      failed = FailingCall::happened();
    }
    if (connection.in_transaction()) connection.execute("ROLLBACK");
    expect_whole(*database, connection, !failed);
  }
}

}  // namespace
}  // namespace vorlane
