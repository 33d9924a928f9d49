#include <gtest/gtest.h>

#include "sql/encoding/key_codec.h"
#include "sql/encoding/row_codec.h"
#include "sql/executor/ddl/ddl_session.h"
#include "sql/executor/ddl/repair.h"
#include "sql/schema/catalog_save.h"

namespace vorlane {
namespace {

TEST(CreateIndex, RefusesWhatATableCannotHave) {
  TestDatabase database;
  DdlSession session(database);
  ASSERT_EQ(
      session.run("CREATE TABLE t (k INTEGER PRIMARY KEY, a TEXT COLLATE NOCASE, v INTEGER AS (k + 1), p "
                  "INTERVAL, j JSONB, e VECTOR(2))"),
      "");
  const struct {
    const char* sql;
    const char* failure;
  } cases[] = {
      {"CREATE INDEX i ON Nobody (a)", "table 'Nobody' not found"},
      {"CREATE INDEX i ON t (z)", "column 'z' not found"},
      {"CREATE INDEX i ON t (V)", "unsupported: cannot CREATE INDEX on VIRTUAL generated column 'v'"},
      {"CREATE INDEX i ON t (p COLLATE NOCASE)",
       "unsupported: collations are not supported by type INTERVAL"},
      {"CREATE INDEX i ON t USING gin (a)", "unsupported: GIN index requires a JSON or JSONB column"},
      {"CREATE INDEX i ON t USING gin (j, a)", "unsupported: inverted index requires exactly one column key"},
      {"CREATE UNIQUE INDEX i ON t USING gin (j)", "unsupported: UNIQUE not supported on inverted indexes"},
      {"CREATE INDEX i ON t USING fts (k)",
       "unsupported: FTS index requires a TEXT or TSVECTOR column, got INTEGER"},
      {"CREATE INDEX i ON t USING ann (e) WITH (filters = 'z')", "column 'z' not found"},
      {"CREATE INDEX i ON t USING ann (e) WITH (filters = 'E')",
       "unsupported: ANN filter column 'e' cannot also be the indexed vector column"},
      {"CREATE INDEX i ON t USING ann (e) WITH (filters = 'v')",
       "unsupported: ANN filter column 'v' cannot be a VIRTUAL generated column"},
      {"CREATE INDEX I ON T (a, lower(a), k COLLATE NOCASE) WHERE k > 0", ""},
      {"CREATE INDEX i ON t (k)", "index 'i' already exists"},
      {"CREATE INDEX IF NOT EXISTS i ON t (k)", ""},
  };
  for (const auto& [sql, failure] : cases) EXPECT_EQ(session.run(sql), failure) << sql;

  const TablePtr table = session.catalog().get_table("t");
  ASSERT_EQ(table->indexes.size(), 1);
  const IndexDef& index = table->indexes[0];
  EXPECT_EQ(index.name, "i");
  EXPECT_EQ(std::get<KeyColumn>(index.keys[0]), (KeyColumn{1, Collation::NoCase}));
  EXPECT_EQ(std::get<KeyExpr>(index.keys[1]).sql, "lower(a)");
  EXPECT_EQ(std::get<KeyColumn>(index.keys[2]), (KeyColumn{0, Collation::NoCase}));
  EXPECT_EQ(index.predicate_sql, "k > 0");
  EXPECT_TRUE(database.manager->begin_read()->find_tree("__idx_t_i"));
}

// A table whose constraints nothing keeps, as older versions could leave it: a key under NOCASE and a
// reference to itself.
class Repair : public testing::Test {
 protected:
  Repair() {
    TableSchema table;
    table.name = "t";
    table.columns = {{.name = "k", .data_type = ValueTag::Text, .collation = Collation::NoCase},
                     {.name = "up", .data_type = ValueTag::Text, .position = 1}};
    table.primary_key = {0};
    table.foreign_keys = {{.columns = {1}, .foreign_table = "t", .referred_columns = {"k"}, .name = "Up"}};
    save_table_schema(*txn_, table);
    txn_->create_table("t");
    refresh_catalog(catalog_, *txn_, database_.attachments);
  }

  void insert(const char* key) {
    std::string row;
    encode_row(std::vector<Value>{Value()}, row);
    txn_->insert(txn_->open_table("t"), encode_key_tuple(std::vector{Value::text(key)}), row);
  }

  uint64_t count_entries(const char* tree) { return txn_->find_tree(tree)->entries; }

  TestDatabase database_;
  std::unique_ptr<WriteTxn> txn_ = database_.manager->begin_write();
  Catalog catalog_;
};

TEST_F(Repair, BuildsMissingIndexes) {
  insert("a");
  insert("b");
  EXPECT_EQ(catalog_.objects().pk_index_gap, "t");
  EXPECT_EQ(catalog_.objects().fk_index_gap, "t");
  ensure_constraint_indexes(*txn_, catalog_, {});
  EXPECT_EQ(catalog_.objects().pk_index_gap, std::nullopt);
  EXPECT_EQ(catalog_.objects().fk_index_gap, std::nullopt);
  EXPECT_EQ(count_entries("__idx_t___pk_t"), 2);
  EXPECT_EQ(count_entries("__idx_t___fk_t_up"), 2);
  EXPECT_EQ(load_schema_objects(*txn_)->tables.at("t")->indexes.size(), 2);
}

TEST_F(Repair, UndoesItselfWhenRowsCollide) {
  insert("a");
  insert("A");
  EXPECT_EQ(failure_of([&] { ensure_constraint_indexes(*txn_, catalog_, {}); }),
            "unique constraint violated on index 'primary key of 't' under its declared collation'");
  EXPECT_EQ(catalog_.objects().pk_index_gap, "t");
  EXPECT_EQ(txn_->find_tree("__idx_t___pk_t"), std::nullopt);
  EXPECT_TRUE(load_schema_objects(*txn_)->tables.at("t")->indexes.empty());
  commit(std::move(txn_));
}

}  // namespace

}  // namespace vorlane
