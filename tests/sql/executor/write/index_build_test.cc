#include "sql/executor/write/index_build.h"

#include <gtest/gtest.h>

#include "io/memory_io.h"
#include "sql/encoding/key_codec.h"
#include "sql/encoding/row_layout.h"
#include "sql/executor/write/index_entries.h"
#include "sql/parser/parse.h"
#include "support/failure.h"
#include "support/random_value.h"
#include "txn/tree/cursor.h"

namespace vorlane {
namespace {

const StatementContext kStatement;

IndexKey computed(const char* sql) { return StoredExpr{parse_stored_expression(sql), sql}; }

// The table (id INTEGER PRIMARY KEY, n INTEGER, s TEXT COLLATE NOCASE, j JSON).
class IndexBuild : public testing::Test {
 protected:
  IndexBuild() {
    table_.name = "t";
    table_.columns = {
        {.name = "id", .data_type = ValueTag::Integer},
        {.name = "n", .data_type = ValueTag::Integer, .position = 1},
        {.name = "s", .data_type = ValueTag::Text, .position = 2, .collation = Collation::NoCase},
        {.name = "j", .data_type = ValueTag::Json, .position = 3}};
    table_.primary_key = {0};
    table_.compute_layout();
    txn_->create_table("t");
  }

  std::string insert(const Row& row) {
    std::string key, bytes;
    encode_key_value(row[0], key);
    RowLayout::of(table_).encode(row, bytes);
    txn_->insert(txn_->open_table("t"), key, bytes);
    return key;
  }

  std::vector<std::pair<std::string, std::string>> entries(const IndexDef& index) {
    std::vector<std::pair<std::string, std::string>> entries;
    Cursor cursor(*txn_, txn_->find_tree("__idx_t_" + index.name)->root);
    for (bool more = cursor.seek(""); more; more = cursor.next())
      entries.emplace_back(cursor.key(), cursor.value());
    return entries;
  }

  std::unique_ptr<TxnManager> manager_ =
      TxnManager::create(std::make_unique<MemoryIo>(), {}, StorageOptions(), 1, {});
  std::unique_ptr<WriteTxn> txn_ = manager_->begin_write();
  TableSchema table_;
};

TEST_F(IndexBuild, WritesWhatEachRowWouldHaveWritten) {
  const IndexKey id = KeyColumn{0}, n = KeyColumn{1}, s = KeyColumn{2, Collation::NoCase}, j = KeyColumn{3};
  const std::vector<IndexDef> indexes = {
      {.name = "plain", .keys = {s, n}},
      {.name = "computed",
       .keys = {computed("n % 10"), s},
       .predicate = StoredExpr{parse_stored_expression("n > 0")}},
      {.name = "single", .keys = {n, id}, .unique = true},
      {.name = "words", .keys = {KeyColumn{2}}, .kind = FtsKind{}},
      {.name = "terms", .keys = {j}, .kind = GinKind{}},
  };
  RandomValues random(4);
  std::vector<std::pair<std::string, Row>> rows;
  for (int64_t i = 0; i < 2000; ++i) {
    Row row = {Value::integer(i)};
    for (const ValueTag tag : {ValueTag::Integer, ValueTag::Text, ValueTag::Json})
      row.push_back(random.below(5) == 0 ? Value() : random.value(tag));
    std::string key = insert(row);
    rows.emplace_back(std::move(key), std::move(row));
  }

  for (const IndexDef& index : indexes) {
    build_index(*txn_, table_, index, kStatement);
    const auto built = entries(index);
    EXPECT_FALSE(built.empty());
    const IndexEncoder encoder(table_, index);
    OpenIndex open(*txn_, table_, encoder, kStatement);
    for (const auto& [key, row] : rows)
      if (open.covers(row)) open.remove_entries(row, key);
    EXPECT_TRUE(entries(index).empty()) << index.name;
    for (const auto& [key, row] : rows)
      if (open.covers(row)) open.insert_entries(row, key);
    EXPECT_EQ(entries(index), built) << index.name;
  }
}

TEST_F(IndexBuild, RefusesRowsThatCollide) {
  const auto build = [&](std::vector<IndexKey> keys) {
    return failure_of([&] {
      const WriteTxn::Savepoint savepoint = txn_->set_savepoint();
      try {
        build_index(*txn_, table_, {.name = "i", .keys = std::move(keys), .unique = true}, kStatement);
      } catch (...) {
        txn_->roll_back_to(savepoint);
        throw;
      }
      txn_->roll_back_to(savepoint);
    });
  };
  insert({Value::integer(1), Value::integer(0), Value::text("a"), Value()});
  insert({Value::integer(2), Value(), Value::text("A"), Value()});
  insert({Value::integer(3), Value(), Value::text("b"), Value()});
  EXPECT_EQ(build({KeyColumn{1}}), "");
  EXPECT_EQ(build({KeyColumn{2}}), "");
  EXPECT_EQ(build({KeyColumn{2, Collation::NoCase}}), "unique constraint violated on index 'i'");
  EXPECT_EQ(build({computed("1 / n")}), "division by zero");
}

// More than is held in memory at once: several runs meet in one tree, and pieces of the table are read in two
// goes.
TEST_F(IndexBuild, BuildsLargeIndexes) {
  constexpr int64_t kRows = 24'000;
  for (int64_t i = 0; i < kRows; ++i)
    insert({Value::integer(i), Value::integer(i * 7919 % kRows), Value::text(std::string(40, 'x')), Value()});
  IndexDef index{.name = "i", .keys = {KeyColumn{1}}};
  for (int i = 0; i < 40; ++i) index.keys.push_back(KeyColumn{2});
  build_index(*txn_, table_, index, kStatement);
  const auto built = entries(index);
  ASSERT_EQ(built.size(), kRows);
  for (int64_t i = 0; i < kRows; ++i) {
    std::string_view key = built[static_cast<size_t>(i)].first;
    ASSERT_EQ(decode_key_value(key).as_integer(), i);
  }
}

}  // namespace
}  // namespace vorlane
