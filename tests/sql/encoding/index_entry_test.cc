#include "sql/encoding/index_entry.h"

#include <gtest/gtest.h>

#include "sql/encoding/key_codec.h"
#include "support/hex.h"

namespace vorlane {
namespace {

const StatementContext kStatement;

Expr column(const char* name) { return ColumnExpr{name}; }

// t (id, a INTEGER, name TEXT COLLATE NOCASE), with the primary key id.
TableSchema table_with(IndexDef index) {
  TableSchema table{.name = "t", .primary_key = {0}};
  table.columns = {
      {.name = "id", .data_type = ValueTag::Integer, .position = 0},
      {.name = "a", .data_type = ValueTag::Integer, .position = 1},
      {.name = "name", .data_type = ValueTag::Text, .position = 2, .collation = Collation::NoCase}};
  table.indexes.push_back(std::move(index));
  table.compute_layout();
  return table;
}

TEST(IndexEntry, HoldsKeyValuesAndTheRowsKey) {
  const IndexKey a = KeyColumn{1}, name = KeyColumn{2, Collation::NoCase};
  const IndexKey next_a =
      StoredExpr{binary(column("a"), BinOp::Add, LiteralExpr{Value::integer(1)}), "a + 1"};
  const Value five = Value::integer(5), abc = Value::text("aBc"), null;
  const struct {
    std::vector<IndexKey> keys;
    bool unique;
    Value a, name;
    const char *key, *value;
    bool exclusive;
  } cases[] = {
      {{a}, false, five, abc, "04 81 05 04 81 07", "", false},
      {{a}, true, five, abc, "04 81 05", "04 81 07", true},
      {{a}, true, null, abc, "00 04 81 07", "", false},
      {{name}, true, five, abc, "02 61 62 63 00", "04 81 07", true},
      {{a, name}, true, five, null, "04 81 05 00 04 81 07", "", false},
      {{next_a}, false, five, abc, "04 81 06 04 81 07", "", false},
      {{next_a}, true, five, abc, "04 81 06", "04 81 07", true},
      {{next_a, name}, true, null, abc, "00 02 61 62 63 00 04 81 07", "04 81 07", false},
  };
  const std::string row_key = encode_key_tuple({{Value::integer(7)}});
  for (const auto& expected : cases) {
    const TableSchema table = table_with({.name = "i", .keys = expected.keys, .unique = expected.unique});
    const IndexEncoder& encoder = index_encoders(table)[0];
    IndexEntry entry{.key = "left over"};
    encoder.encode_entry(Row{Value::integer(7), expected.a, expected.name}, row_key, kStatement, entry);
    EXPECT_EQ(to_hex(entry.key), to_hex(from_hex(expected.key)));
    EXPECT_EQ(to_hex(entry.value), to_hex(from_hex(expected.value))) << expected.key;
    EXPECT_EQ(entry.exclusive, expected.exclusive) << expected.key;
    EXPECT_EQ(index_entry_row_key(encoder.index(), entry.key, entry.value), row_key) << expected.key;
  }
}

TEST(IndexEntry, KnowsWhatItReads) {
  IndexDef index{.name = "by_name", .keys = {KeyColumn{2}, StoredExpr{column("a"), "a"}}};
  index.predicate = StoredExpr{binary(column("id"), BinOp::Sub, column("a"))};
  const TableSchema table = table_with(index);
  const IndexEncoder& encoder = index_encoders(table)[0];
  EXPECT_EQ(encoder.tree_name(), "__idx_t_by_name");
  EXPECT_EQ(encoder.key_columns(), (std::vector<ColumnPosition>{1, 2}));
  std::vector<ColumnPosition> columns;
  encoder.add_columns_to(columns);
  EXPECT_EQ(columns, (std::vector<ColumnPosition>{1, 2, 0, 1}));

  const auto matches = [&](Value a) {
    return encoder.predicate_matches(Row{Value::integer(7), a, Value()}, kStatement);
  };
  EXPECT_TRUE(matches(Value::integer(5)));
  EXPECT_FALSE(matches(Value::integer(7)));
  EXPECT_FALSE(matches(Value()));
}

}  // namespace
}  // namespace vorlane
