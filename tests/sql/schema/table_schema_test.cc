#include "sql/schema/table_schema.h"

#include <gtest/gtest.h>

#include "sql/schema/catalog.h"
#include "sql/schema/foreign_key.h"
#include "support/failure.h"

namespace vorlane {
namespace {

TableColumn column(const char* name, DataType type, Collation collation = Collation::Binary) {
  return {.name = name, .data_type = type, .collation = collation};
}

TableSchema table(const char* name, std::vector<TableColumn> columns, std::vector<ColumnPosition> key) {
  TableSchema schema;
  schema.name = name;
  schema.columns = std::move(columns);
  schema.primary_key = std::move(key);
  schema.compute_layout();
  return schema;
}

TEST(TableSchema, DealsSlotsAroundDroppedOnes) {
  constexpr uint32_t kNone = TableSchema::kNoColumn;
  TableSchema schema = table("t", std::vector<TableColumn>(3, column("c", ValueTag::Integer)), {1});
  EXPECT_EQ(schema.value_columns, (std::vector<ColumnPosition>{0, 2}));
  EXPECT_EQ(schema.slot_columns, (std::vector<uint32_t>{0, 2}));

  schema.dropped_slots = {1, 3};
  schema.compute_layout();
  EXPECT_EQ(schema.slot_columns, (std::vector<uint32_t>{0, kNone, 2, kNone}));
  EXPECT_EQ(schema.value_slots, (std::vector<uint16_t>{0, 2}));

  for (const std::vector<uint16_t>& wrong : {std::vector<uint16_t>{2, 2}, {1, 5}}) {
    schema.dropped_slots = wrong;
    EXPECT_EQ(failure_of([&] { schema.compute_layout(); }),
              "invalid value: invalid dropped physical column positions");
  }
}

TEST(TableSchema, BoundsTheStoredRow) {
  const auto wide = [](size_t count) {
    return table("t", std::vector<TableColumn>(count, column("c", ValueTag::Integer)), {});
  };
  EXPECT_EQ(failure_of([&] { wide(32'767).check_physical_layout(); }), "");
  EXPECT_EQ(failure_of([&] { wide(32'768).check_physical_layout(); }),
            "invalid value: encoded row exceeds 32767 physical columns");
  EXPECT_EQ(failure_of([&] { wide(65'536); }), "invalid value: schema exceeds 65535 logical columns");
}

// A parent with key (id, code) and an index on code under `collation`; a child that refers to some of its
// columns.
TEST(ForeignKey, NeedsAnIndexThatFindsEqualValues) {
  const struct {
    std::vector<ColumnPosition> key;
    Collation column_collation, index_collation;
    bool unique;
    const char* referred;
    const char* outcome;  // an error, or what backs the reference
  } cases[] = {
      {{0}, Collation::Binary, Collation::Binary, true, "ID", "tree"},
      {{0}, Collation::Binary, Collation::Binary, true, "code", "index"},
      {{0}, Collation::Binary, Collation::NoCase, true, "code", "index"},
      {{0}, Collation::NoCase, Collation::NoCase, true, "code", "index"},
      {{0},
       Collation::NoCase,
       Collation::Binary,
       true,
       "code",
       "FOREIGN KEY constraint violated: no compatible unique index backs the referenced columns in "
       "'parent'"},
      {{0},
       Collation::Binary,
       Collation::Binary,
       false,
       "code",
       "FOREIGN KEY constraint violated: no compatible unique index backs the referenced columns in "
       "'parent'"},
      {{1}, Collation::NoCase, Collation::NoCase, true, "code", "index"},
      {{1},
       Collation::NoCase,
       Collation::Binary,
       true,
       "code",
       "FOREIGN KEY constraint violated: no equality index backs the primary key in 'parent'"},
      {{0}, Collation::Binary, Collation::Binary, true, "other", "column 'other' not found"},
  };
  for (const auto& [key, column_collation, index_collation, unique, referred, outcome] : cases) {
    TableSchema parent = table(
        "parent", {column("id", ValueTag::Integer), column("code", ValueTag::Text, column_collation)}, key);
    parent.indexes.push_back(
        IndexDef::for_columns("i", std::vector<ColumnPosition>{1}, std::vector{index_collation}, unique));
    const TableForeignKey foreign_key{
        .columns = {0}, .foreign_table = "parent", .referred_columns = {referred}};
    std::string found;
    const std::string failure = failure_of([&] {
      found = resolve_foreign_key(parent, foreign_key).backing_index == nullptr ? "tree" : "index";
    });
    EXPECT_EQ(failure + found, outcome);
  }
}

TEST(Catalog, FindsNamesAndRestores) {
  Catalog catalog;
  catalog.insert_table(table("orders", {column("id", ValueTag::Integer)}, {0}));
  const Catalog before = catalog;
  catalog.insert_table(table("__temp_1_orders", {column("x", ValueTag::Integer)}, {0}));
  catalog.add_temp_name("orders", "__temp_1_orders");
  const uint64_t changed = catalog.generation();

  EXPECT_EQ(catalog.find_table("Orders")->name, "__temp_1_orders");
  EXPECT_EQ(catalog.get_table("orders")->name, "orders");
  EXPECT_EQ(catalog.get_table("Orders"), nullptr);
  catalog.remove_table("__temp_1_orders");
  EXPECT_EQ(catalog.find_table("ORDERS")->name, "orders");
  EXPECT_TRUE(catalog.relation_exists("ORDERS"));
  EXPECT_FALSE(catalog.relation_exists("__temp_1_orders"));

  catalog.restore(before);
  EXPECT_GT(catalog.generation(), changed);
  EXPECT_EQ(catalog.get_table("orders"), before.get_table("orders"));
}

TEST(Catalog, NotesConstraintsThatNothingBacks) {
  Catalog catalog;
  catalog.insert_table(table("plain", {column("id", ValueTag::Integer)}, {0}));
  EXPECT_EQ(catalog.objects().pk_index_gap, std::nullopt);

  TableSchema folded = table("folded", {column("name", ValueTag::Text, Collation::NoCase)}, {0});
  catalog.insert_table(folded);
  EXPECT_EQ(catalog.objects().pk_index_gap, "folded");
  folded.indexes.push_back(
      IndexDef::for_columns("__pk_folded", folded.primary_key, std::vector{Collation::NoCase}, true));
  folded.foreign_keys.push_back({.columns = {0}, .foreign_table = "folded", .referred_columns = {"name"}});
  catalog.insert_table(folded);
  EXPECT_EQ(catalog.objects().pk_index_gap, std::nullopt);
  EXPECT_EQ(catalog.objects().fk_index_gap, std::nullopt);
  folded.foreign_keys[0].foreign_table = "missing";
  catalog.insert_table(folded);
  EXPECT_EQ(catalog.objects().fk_index_gap, "folded");

  // A table that stays as it is can lose what it refers to.
  folded.foreign_keys[0].foreign_table = "parent";
  TableSchema parent = folded;
  parent.name = "parent";
  catalog.insert_table(folded);
  catalog.insert_table(parent);
  EXPECT_EQ(catalog.objects().fk_index_gap, std::nullopt);
  catalog.remove_table("parent");
  EXPECT_EQ(catalog.objects().fk_index_gap, "folded");
}

}  // namespace
}  // namespace vorlane
