#include <gtest/gtest.h>

#include "sql/executor/ddl/ddl_session.h"

namespace vorlane {
namespace {

TEST(CreateTable, RefusesUnsoundDefinitions) {
  TestDatabase database;
  DdlSession session(database);
  ASSERT_EQ(session.run("CREATE TABLE Parent (Id INTEGER PRIMARY KEY, a INTEGER UNIQUE, b INTEGER)"), "");

  const struct {
    const char* sql;
    const char* failure;
  } cases[] = {
      {"CREATE TABLE PARENT (x INTEGER PRIMARY KEY)", "table 'PARENT' already exists"},
      {"CREATE TABLE IF NOT EXISTS parent (x INTEGER)", ""},
      {"CREATE TABLE _views (x INTEGER PRIMARY KEY)", "unsupported: cannot create table with internal name"},
      {"CREATE TABLE __temp_1_t (x INTEGER PRIMARY KEY)",
       "unsupported: cannot create table with internal name"},
      {"CREATE TABLE t (x INTEGER UNIQUE)", "primary key required"},
      {"CREATE TABLE t (A INTEGER PRIMARY KEY, a TEXT)", "duplicate column: a"},
      {"CREATE TABLE t (a INTEGER, PRIMARY KEY (a, A))", "duplicate column: A"},
      {"CREATE TABLE t (a INTEGER, PRIMARY KEY (a, B))", "column 'B' not found"},
      {"CREATE TABLE t (a INTEGER PRIMARY KEY, B INTEGER AS (a + 1), c INTEGER AS (a * b))",
       "GENERATED column 'c' cannot reference another generated column"},
      {"CREATE TABLE t (a INTEGER PRIMARY KEY, UNIQUE (z))", "column 'z' not found"},
      {"CREATE TABLE t (a INTEGER PRIMARY KEY, b INTEGER, c INTEGER, CONSTRAINT i UNIQUE (b), CONSTRAINT I "
       "UNIQUE (c))",
       "index 'I' already exists"},
      {"CREATE TABLE t (a INTEGER PRIMARY KEY REFERENCES Nobody (x))",
       "unsupported: FOREIGN KEY references non-existent table 'nobody'"},
      {"CREATE TABLE t (a INTEGER PRIMARY KEY REFERENCES parent (z))", "column 'z' not found"},
      {"CREATE TABLE t (a INTEGER PRIMARY KEY REFERENCES parent (a, b))",
       "unsupported: foreign key column count mismatch"},
      {"CREATE TABLE t (a INTEGER PRIMARY KEY REFERENCES parent (b))",
       "unsupported: no compatible unique index backs the referenced columns in 'parent'"},
  };
  for (const auto& [sql, failure] : cases) EXPECT_EQ(session.run(sql), failure) << sql;
  EXPECT_EQ(session.catalog().objects().tables.size(), 1);
}

std::string describe_indexes(const TableSchema& table) {
  std::string text;
  for (const IndexDef& index : table.indexes) {
    text += index.name + (index.unique ? "!" : "");
    for (const IndexKey& key : index.keys) {
      const auto& column = std::get<KeyColumn>(key);
      text += " " + table.columns[column.position].name;
      if (column.collation != Collation::Binary)
        text += "/" + std::to_string(static_cast<int>(column.collation));
    }
    text += ";";
  }
  return text;
}

TEST(CreateTable, BacksItsConstraintsWithIndexes) {
  TestDatabase database;
  DdlSession session(database);
  const struct {
    const char* sql;
    const char* table;
    const char* indexes;
  } cases[] = {
      {"CREATE TABLE a (k TEXT COLLATE NOCASE PRIMARY KEY, u INTEGER UNIQUE, v INTERVAL, UNIQUE (u), "
       "CONSTRAINT Pair UNIQUE (v, u))",
       "a", "__uq_a_0! u;pair! v/3 u;__pk_a! k/1;"},
      {"CREATE TABLE b (k INTEGER, l INTEGER, PRIMARY KEY (k, l), UNIQUE (k, l), UNIQUE (l, k))", "b",
       "__uq_b_1! l k;"},
      {"CREATE TABLE c (k INTEGER PRIMARY KEY, x TEXT REFERENCES a (k), y TEXT, z INTEGER UNIQUE REFERENCES "
       "c "
       "(k), CONSTRAINT Other FOREIGN KEY (y) REFERENCES a (k), FOREIGN KEY (y) REFERENCES a (k))",
       "c", "__uq_c_0! z;__fk_c_0 x/1;__fk_c_other y/1;"},
      // Names of indexes that exist elsewhere are taken.
      {"CREATE TABLE d (k INTEGER PRIMARY KEY, x INTEGER, CONSTRAINT __pk_e UNIQUE (x))", "d", "__pk_e! x;"},
      {"CREATE TABLE e (k TEXT COLLATE RTRIM PRIMARY KEY)", "e", "__pk_e_1! k/2;"},
  };
  for (const auto& [sql, table, indexes] : cases) {
    EXPECT_EQ(session.run(sql), "");
    EXPECT_EQ(describe_indexes(*session.catalog().get_table(table)), indexes);
  }
  const auto txn = database.manager->begin_read();
  for (const auto& [name, table] : session.catalog().objects().tables) {
    EXPECT_EQ(txn->find_tree(name)->entries, 0);
    for (const IndexDef& index : table->indexes)
      EXPECT_TRUE(txn->find_tree(index_tree_name(name, index.name))) << index.name;
  }
}

TEST(CreateTable, KeepsTempTablesToTheirSession) {
  TestDatabase database;
  DdlSession session(database, 7), other(database, 8);
  EXPECT_EQ(session.run("CREATE TEMP TABLE T (k INTEGER PRIMARY KEY, up INTEGER REFERENCES t (k))"), "");
  EXPECT_EQ(session.run("CREATE TEMP TABLE t (k INTEGER PRIMARY KEY)"), "table 't' already exists");
  EXPECT_EQ(session.run("CREATE TEMP TABLE child (k INTEGER PRIMARY KEY REFERENCES t (k))"), "");
  EXPECT_EQ(session.run("CREATE TABLE stays (k INTEGER PRIMARY KEY REFERENCES t (k))"),
            "unsupported: FOREIGN KEY references non-existent table 't'");
  EXPECT_EQ(session.catalog().find_table("t")->name, "__temp_7_t");
  EXPECT_EQ(session.catalog().find_table("child")->foreign_keys[0].foreign_table, "__temp_7_t");

  EXPECT_EQ(other.catalog().find_table("t"), nullptr);
  EXPECT_EQ(other.run("CREATE TEMP TABLE t (k INTEGER PRIMARY KEY)"), "");
  EXPECT_EQ(other.catalog().find_table("t")->name, "__temp_8_t");
  EXPECT_EQ(session.catalog().find_table("t")->name, "__temp_7_t");
}

}  // namespace
}  // namespace vorlane
