#include <gtest/gtest.h>

#include "sql/executor/ddl/ddl_session.h"
#include "sql/schema/catalog_save.h"

namespace vorlane {
namespace {

class Drop : public testing::Test {
 protected:
  void run(std::initializer_list<const char*> statements) {
    for (const char* sql : statements) EXPECT_EQ(session_.run(sql), "") << sql;
  }

  // One entry in each of these trees.
  void fill(std::initializer_list<const char*> trees) {
    auto txn = database_.manager->begin_write();
    for (const char* tree : trees) txn->insert(txn->open_table(tree), "key", "value");
    commit(std::move(txn));
  }

  uint64_t count_entries(const char* tree) {
    return database_.manager->begin_read()->find_tree(tree)->entries;
  }

  std::vector<std::string> trees() { return database_.manager->begin_read()->table_names(); }

  TestDatabase database_;
  DdlSession session_{database_};
};

TEST_F(Drop, LeavesNothingOfATable) {
  run({"CREATE TABLE t (k INTEGER PRIMARY KEY REFERENCES t (k), u TEXT UNIQUE)",
       "CREATE TEMP TABLE s (k INTEGER PRIMARY KEY)"});
  auto txn = database_.manager->begin_write();
  save_trigger_record(*txn, {.name = "r", .table = "t"});
  commit(std::move(txn));

  run({"DROP TABLE T", "DROP TABLE s", "DROP TABLE IF EXISTS t"});
  EXPECT_EQ(session_.run("DROP TABLE T"), "table 'T' not found");
  EXPECT_EQ(trees(), (std::vector<std::string>{"_schema", "_triggers"}));
  EXPECT_EQ(count_entries("_schema") + count_entries("_triggers"), 0);
  EXPECT_TRUE(session_.catalog().objects().triggers.empty());
  EXPECT_TRUE(session_.catalog().temp_names().empty());
}

TEST_F(Drop, RefusesWhatOthersNeed) {
  run(
      {"CREATE TABLE p (k TEXT COLLATE NOCASE PRIMARY KEY, u INTEGER, v INTEGER, CONSTRAINT U UNIQUE (u), "
       "CONSTRAINT v UNIQUE (v))",
       "CREATE TABLE c (k INTEGER PRIMARY KEY, r INTEGER REFERENCES p (u))"});
  const struct {
    const char* sql;
    const char* failure;
  } cases[] = {
      {"DROP TABLE P",
       "FOREIGN KEY constraint violated: cannot drop table 'p': referenced by foreign key in 'c'"},
      {"TRUNCATE p",
       "FOREIGN KEY constraint violated: cannot truncate table 'p': referenced by foreign key in 'c'"},
      {"DROP INDEX __PK_P",
       "unsupported: cannot drop index '__pk_p': required to enforce the primary key of 'p'"},
      {"DROP INDEX __fk_c_0",
       "unsupported: cannot drop index '__fk_c_0': required to enforce a foreign key on 'c'"},
      {"DROP INDEX u", "unsupported: cannot drop index 'u': required by a reference to 'p'"},
      {"DROP INDEX V", ""},
      {"DROP INDEX V", "index 'V' not found"},
      {"DROP INDEX IF EXISTS v", ""},
      {"DROP TABLE c", ""},
      {"DROP INDEX u", ""},
      {"DROP TABLE p", ""},
  };
  for (const auto& [sql, failure] : cases) EXPECT_EQ(session_.run(sql), failure) << sql;
  EXPECT_EQ(trees(), std::vector<std::string>{"_schema"});
}

TEST_F(Drop, LeavesIndexesOfOtherSessionsAlone) {
  run({"CREATE TEMP TABLE t (k INTEGER PRIMARY KEY, CONSTRAINT i UNIQUE (u), u INTEGER)"});
  DdlSession other(database_, 2);
  EXPECT_EQ(other.run("DROP INDEX i"), "index 'i' not found");
  run({"DROP INDEX i"});
}

TEST_F(Drop, TruncatesTablesTogether) {
  run({"CREATE TABLE p (k INTEGER PRIMARY KEY, up INTEGER REFERENCES p (k))",
       "CREATE TABLE c (k INTEGER PRIMARY KEY REFERENCES p (k))",
       "CREATE TEMP TABLE t (k INTEGER PRIMARY KEY)"});
  const auto trees = {"p", "__idx_p___fk_p_0", "c", "__idx_c___fk_c_0", "__temp_1_t"};
  fill(trees);
  run({"TRUNCATE c, P, t, t"});
  for (const char* tree : trees) EXPECT_EQ(count_entries(tree), 0) << tree;
  EXPECT_EQ(session_.run("TRUNCATE c, None"), "table 'none' not found");

  fill({"p", "c"});
  auto txn = database_.manager->begin_write();
  EXPECT_EQ(execute_truncate(*txn, session_.catalog(), {{"p", "c", "p"}}).count, 2);
}

}  // namespace
}  // namespace vorlane
