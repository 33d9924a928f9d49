#include <gtest/gtest.h>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/encoding/key_codec.h"
#include "sql/encoding/row_codec.h"
#include "sql/parser/parse.h"
#include "sql/schema/catalog_load.h"
#include "sql/schema/catalog_save.h"
#include "support/failure.h"
#include "support/stored_table.h"

namespace vorlane {
namespace {

// What definitions leave in the file, behind the back of SQL.
class Ddl : public testing::Test {
 protected:
  // Changes the file as somebody else might.
  template <class Change>
  void write(Change change) {
    auto txn = database_->begin_write();
    change(*txn);
    commit(std::move(txn));
  }

  std::vector<std::string> trees() { return database_->named_table_names(); }
  uint64_t count_entries(const char* tree) { return database_->begin_read()->find_tree(tree)->entries; }

  std::string failure_of(const char* sql) {
    return vorlane::failure_of([&] { connection_.execute(sql); });
  }

  const std::shared_ptr<DatabaseCore> database_ =
      DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
          .create_in_memory();
  Connection connection_{database_};
};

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

TEST_F(Ddl, BacksConstraintsWithIndexes) {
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
  size_t count = 1;  // of the trees
  for (const auto& [sql, table, indexes] : cases) {
    EXPECT_EQ(failure_of(sql), "");
    const TablePtr schema = connection_.table_schema(table);
    EXPECT_EQ(describe_indexes(*schema), indexes);
    count += 1 + schema->indexes.size();
  }
  EXPECT_EQ(trees().size(), count);
}

TEST_F(Ddl, LeavesNothingOfADroppedTable) {
  for (const char* sql : {"CREATE TABLE t (k INTEGER PRIMARY KEY REFERENCES t (k), u TEXT UNIQUE)",
                          "CREATE TEMP TABLE s (k INTEGER PRIMARY KEY, u TEXT UNIQUE)"})
    EXPECT_EQ(failure_of(sql), "");
  write([](WriteTxn& txn) { save_trigger_record(txn, {.name = "r", .table = "t"}); });
  for (const char* sql : {"DROP TABLE T", "DROP TABLE s"}) EXPECT_EQ(failure_of(sql), "");
  EXPECT_EQ(trees(), (std::vector<std::string>{"_schema", "_triggers"}));
  EXPECT_EQ(count_entries("_schema") + count_entries("_triggers"), 0);
}

TEST_F(Ddl, TruncatesTablesWithTheirIndexes) {
  const auto with_trees = {"p", "__idx_p___fk_p_0", "c", "__idx_c___fk_c_0"};
  EXPECT_EQ(failure_of("CREATE TABLE p (k INTEGER PRIMARY KEY, up INTEGER REFERENCES p (k))"), "");
  EXPECT_EQ(failure_of("CREATE TABLE c (k INTEGER PRIMARY KEY REFERENCES p (k))"), "");
  write([&](WriteTxn& txn) {
    for (const char* tree : with_trees) txn.insert(txn.open_table(tree), "key", "value");
  });
  EXPECT_EQ(std::get<RowsAffected>(connection_.execute("TRUNCATE c, P, c")).count, 2);
  for (const char* tree : with_trees) EXPECT_EQ(count_entries(tree), 0) << tree;
}

// Older versions compared intervals by their bytes.
TEST_F(Ddl, ReindexLetsOldIntervalsCompareByLength) {
  TableSchema table{
      .name = "t", .columns = {{.name = "k", .data_type = ValueTag::Interval}}, .primary_key = {0}};
  write([&](WriteTxn& txn) {
    save_table_schema(txn, table);
    txn.create_table("t");
  });
  connection_.execute("CREATE INDEX i ON t (k)");
  connection_.execute("INSERT INTO t VALUES (INTERVAL '1 month'), (INTERVAL '30 days')");

  connection_.execute("BEGIN");
  EXPECT_EQ(failure_of("REINDEX t"),
            "unique constraint violated on index 'primary key of 't' under its declared collation'");
  EXPECT_EQ(describe_indexes(*connection_.table_schema("t")), "i k;");
  connection_.execute("DELETE FROM t WHERE k::TEXT = '30 days'");
  EXPECT_EQ(failure_of("REINDEX t"), "");
  EXPECT_EQ(describe_indexes(*connection_.table_schema("t")), "i k/3;__pk_t! k/3;");
}

// A table whose constraints nothing keeps, as older versions could leave it: a key under NOCASE, and a
// reference to it.
class Repair : public Ddl {
 protected:
  Repair() {
    TableSchema table;
    table.name = "t";
    table.columns = {{.name = "k", .data_type = ValueTag::Text, .collation = Collation::NoCase},
                     {.name = "up", .data_type = ValueTag::Text, .position = 1}};
    table.primary_key = {0};
    table.foreign_keys = {{.columns = {1}, .foreign_table = "t", .referred_columns = {"k"}, .name = "Up"}};
    write([&](WriteTxn& txn) {
      save_table_schema(txn, table);
      txn.create_table("t");
    });
  }

  void insert(std::initializer_list<const char*> keys) {
    std::string row;
    encode_row(std::vector<Value>{Value()}, row);
    write([&](WriteTxn& txn) {
      for (const char* key : keys)
        txn.insert(txn.open_table("t"), encode_key_tuple(std::vector{Value::text(key)}), row);
    });
  }
};

TEST_F(Repair, ComesBeforeTheNextWrite) {
  insert({"a", "b"});
  EXPECT_EQ(failure_of("CREATE TABLE other (k INTEGER PRIMARY KEY)"), "");
  EXPECT_EQ(describe_indexes(*connection_.table_schema("t")), "__pk_t! k/1;__fk_t_up up/1;");
  EXPECT_EQ(count_entries("__idx_t___pk_t"), 2);
  EXPECT_EQ(count_entries("__idx_t___fk_t_up"), 2);
}

TEST_F(Repair, UndoesItselfWhenRowsCollide) {
  insert({"a", "A"});
  const char* const create = "CREATE TABLE other (k INTEGER PRIMARY KEY)";
  const char* const failure =
      "unique constraint violated on index 'primary key of 't' under its declared collation'";
  EXPECT_EQ(failure_of("BEGIN"), "");
  EXPECT_EQ(failure_of(create), failure);
  EXPECT_EQ(failure_of("COMMIT"), "");
  EXPECT_EQ(trees(), (std::vector<std::string>{"_schema", "t"}));

  // The way out.
  EXPECT_EQ(failure_of("DROP TABLE t"), "");
  EXPECT_EQ(failure_of(create), "");
}

// For an older version `done = N` held for no BOOLEAN and `done <> N` for every one. The last one ordered
// JSONB by its bytes.
class OutdatedIndexes : public Ddl {
 protected:
  struct Case {
    const char* name;
    bool unique;
    const char* key;
    const char* predicate;
    std::string failure;  // when it is made anew
  };

  OutdatedIndexes() {
    connection_.execute(
        "CREATE TABLE task (id INTEGER PRIMARY KEY, name TEXT, done BOOLEAN, body TEXT, "
        "todo INTEGER AS (CASE WHEN done = 0 THEN id END) VIRTUAL, CONSTRAINT todos UNIQUE (todo), "
        "early INTEGER AS (CASE WHEN late IS NOT NULL THEN id END) VIRTUAL, "
        "CONSTRAINT earlies UNIQUE (early), "
        "late TEXT AS (CASE WHEN done THEN NULL ELSE name END) VIRTUAL)");
    connection_.execute(
        "INSERT INTO task (id, name, done, body) VALUES (1, 'a', TRUE, ''), (2, 'b', FALSE, ''), "
        "(3, 'c', FALSE, ''), (4, 'c', 0, $1)",
        std::vector{Value::text(std::string(3000, 'x'))});
    write([&](WriteTxn& txn) {
      TableSchema table = *connection_.table_schema("task");
      for (const Case& made : cases_) {
        table.indexes.push_back({.name = made.name, .keys = {stored(made.key)}, .unique = made.unique});
        if (made.predicate != nullptr) table.indexes.back().predicate = stored(made.predicate);
        txn.create_table(std::string("__idx_task_") + made.name);
      }
      for (IndexDef& index : table.indexes)
        index.state = index.name == "early_ids" ? IndexState::Bytewise : IndexState::Outdated;
      save_table_schema(txn, table);
      for (const char* column_index : {"todos", "earlies"})
        txn.clear_table(txn.open_table(std::string("__idx_task_") + column_index));
    });
  }

  static StoredExpr stored(const char* sql) { return {parse_stored_expression(sql), sql}; }

  void expect_right_reads(size_t open) {
    for (const char* sql :
         {"SELECT id FROM task WHERE done = 0 AND UPPER(name) > ''",
          "SELECT id FROM task WHERE TO_JSONB(id - 4) < '0'::JSONB AND CAST(id > 0 AS TEXT) = 'TRUE'",
          "SELECT id FROM task WHERE todo > 0", "SELECT id FROM task WHERE early > 0",
          "SELECT id FROM task WHERE todo <= (SELECT MAX(todo) FROM task)"})
      EXPECT_EQ(connection_.query(sql).rows.size(), open) << sql;
  }

  // Each index as the file has it.
  void expect_states(IndexState of_failed) {
    const auto txn = database_->begin_read();
    const TablePtr table = load_schema_objects(*txn)->tables.at("task");
    read_checked_table(*txn, *table);
    EXPECT_TRUE(table->find_index("todos")->is_plain());
    for (const Case& made : cases_) {
      const IndexDef& index = *table->find_index(made.name);
      EXPECT_EQ(index.state, made.failure.empty() ? IndexState::Current : of_failed) << made.name;
      EXPECT_EQ(std::get<StoredExpr>(index.keys[0]).sql, made.key);
      EXPECT_EQ(index.unique, made.unique);
    }
  }

  const std::vector<Case> cases_ = {
      {"open", false, "UPPER(name)", "done <> 1", ""},
      {"one", true, "UPPER(name)", "done = 0", "unique constraint violated on index 'one'"},
      {"share", false, "CASE WHEN done = 0 THEN 12 / (id - 3) END", nullptr, "division by zero"},
      {"bodies", false, "CASE done WHEN 0 THEN body END", nullptr,
       "storage error: key too large: 3005 bytes (max 2048)"},
      {"early_ids", false, "CAST(id > 0 AS TEXT)", "TO_JSONB(id - 4) < '0'::JSONB", ""},
  };
};

TEST_F(OutdatedIndexes, AreMadeAnewOrLeftAlone) {
  connection_.execute("BEGIN");
  expect_right_reads(3);  // without waiting for a repair
  EXPECT_TRUE(connection_.table_schema("task")->find_index("open")->is_outdated());
  connection_.execute("COMMIT");
  EXPECT_EQ(failure_of("CREATE TABLE other (k INTEGER PRIMARY KEY)"), "");
  expect_states(IndexState::Failed);

  // They stand in nobody's way, and keep nobody out.
  EXPECT_EQ(failure_of("INSERT INTO task (id, name, done) VALUES (5, 'c', FALSE)"), "");
  EXPECT_EQ(failure_of("UPDATE task SET name = 'd', done = TRUE WHERE id = 2"), "");
  expect_states(IndexState::Failed);
  expect_right_reads(3);
  for (const Case& made : cases_)
    EXPECT_EQ(failure_of((std::string("REINDEX INDEX ") + made.name).c_str()), made.failure);

  EXPECT_EQ(failure_of("DELETE FROM task WHERE id IN (3, 4)"), "");
  EXPECT_EQ(failure_of("REINDEX INDEX share"), "");
  EXPECT_EQ(failure_of("REINDEX task"), "");
  expect_states(IndexState::Current);
  EXPECT_EQ(failure_of("INSERT INTO task (id, name, done) VALUES (6, 'C', FALSE)"), cases_[1].failure);
}

// Where the clocks were others, an older version wanted to make the index anew, and failed at the guard that
// tells of documents in their order.
TEST_F(Ddl, MakesAnIndexAnewThatAnOlderVersionCouldNot) {
  connection_.execute("CREATE TABLE visit (id INTEGER PRIMARY KEY, at TIMESTAMP, meta JSONB)");
  connection_.execute(
      "CREATE UNIQUE INDEX by_day ON visit ((DATE_TRUNC('day', at, 'Asia/Tokyo')::TEXT)) "
      "WHERE meta -> 'stars' > '9'::JSONB");
  connection_.execute("INSERT INTO visit VALUES (1, '2026-01-02 12:00', '{\"stars\": 10}')");
  const TableSchema table = *connection_.table_schema("visit");
  for (const IndexState state : {IndexState::Kept, IndexState::Failed}) {
    write([&](WriteTxn& txn) {
      TableSchema changed = table;
      IndexDef& index = changed.indexes[0];
      index.state = state;
      for (StoredExpr* part : {&std::get<StoredExpr>(index.keys[0]), &*index.predicate})
        part->sql = "CASE WHEN '-1'::JSONB < '1'::JSONB THEN " + part->sql +
                    " ELSE CAST('this index needs a newer version' AS INTEGER) END";
      save_table_schema(txn, changed);
      if (state == IndexState::Failed) txn.clear_table(txn.open_table("__idx_visit_by_day"));
    });
    EXPECT_EQ(failure_of("INSERT INTO visit VALUES (2, '2026-01-02 13:00', '{\"stars\": 11}')"),
              "unique constraint violated on index 'by_day'");
    EXPECT_EQ(failure_of("UPDATE visit SET at = at + INTERVAL '1 hour'"), "");
    EXPECT_TRUE(connection_.table_schema("visit")->indexes[0].is_current());
  }
}

}  // namespace
}  // namespace vorlane
