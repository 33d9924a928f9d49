#include <gtest/gtest.h>

#include "sql/schema/object_records.h"
#include "sql/schema/schema_record.h"
#include "support/failure.h"
#include "support/hex.h"

namespace vorlane {
namespace {

// CREATE TABLE t (id INTEGER PRIMARY KEY, v TEXT)
constexpr const char* kSmallTable =
    "0e 010074 0200 0200 6964 04 00 0000 0100 76 02 01 0100 0100 0000 0000 00 00 0000 0000 0000 00 00 00 00 "
    "00";

// A table with something in every part of its record, and the version in which the part appeared.
struct Part {
  uint8_t since;
  const char* bytes;
  char mark;  // in the text that `parts_of` makes of the schema
};
constexpr Part kParts[] = {
    // t (id INTEGER, v VECTOR(2), g TEXT), its key, and the indexes i (g, computed) and a (v)
    {1, "010074 0300 02006964 04 00 0000 010076 0f 0200 01 0100 010067 02 01 0200", 't'},
    {1, "0100 0000", 'k'},
    {2, "0200 010069 0200 0200 ffff 01 010061 0100 0100 00", 'i'},
    // DEFAULT 1 CHECK (id) named c; CHECK (2); FOREIGN KEY f (id) REFERENCES p (x)
    {3, "03 010031 02006964 010063 00 00", 'd'},
    {3, "0100 0000 010032", 'c'},
    {3, "0100 010066 0100 0000 010070 0100 010078", 'f'},
    {4, "0100 0100", 's'},
    {5, "00 00 02 02000000 6964", 'g'},
    {6, "01 02000000 6964 00", 'p'},
    {6, "02 03", 'a'},
    {11, "03", 'r'},
    {7, "00 00 01", 'n'},
    {7, "0200 01 00 0100 00", 'o'},
    {9, "00 03 02", 'm'},
    {7, "01", 'x'},
    {12, "0100 0100 01000000 33 0000", 'e'},
    {14, "0000 0100 0000", 'l'},
};

std::string record_of(uint8_t version) {
  std::string record(1, static_cast<char>(version));
  for (const Part& part : kParts)
    if (part.since <= version) record += from_hex(part.bytes);
  // A key that is computed needs its expression.
  const size_t computed = record.find(from_hex("ffff"));
  if (version > 1 && version < 12) record.replace(computed, 2, 2, '\0');
  return record;
}

std::string parts_of(const TableSchema& table) {
  const bool has_index = !table.indexes.empty();
  const bool has_foreign_key = !table.foreign_keys.empty();
  const bool present[] = {
      table.columns[1].data_type == DataType(ValueTag::Vector, 2),
      table.primary_key == std::vector<ColumnPosition>{0},
      has_index && table.indexes[0].unique,
      table.columns[0].default_value && table.columns[0].check_name == "c",
      table.check_constraints.size() == 1,
      has_foreign_key && table.foreign_keys[0].referred_columns[0] == "x",
      table.dropped_slots.size() == 1,
      table.columns[2].is_virtual() && table.has_virtual_columns,
      has_index && table.indexes[0].predicate,
      has_foreign_key && table.foreign_keys[0].on_update == ReferentialAction::SetNull,
      has_foreign_key && table.foreign_keys[0].initially_deferred,
      table.columns[2].collation == Collation::NoCase,
      has_index && std::get<KeyColumn>(table.indexes[0].keys[0]).collation == Collation::NoCase,
      has_index && table.indexes[1].kind == IndexKind(AnnKind{Metric::Cosine}),
      table.strict,
      has_index && std::holds_alternative<StoredExpr>(table.indexes[0].keys[1]),
      has_index && table.indexes[1].ann_filter_cols.size() == 1,
  };
  std::string marks;
  for (size_t i = 0; i < std::size(kParts); ++i)
    if (present[i]) marks += kParts[i].mark;
  return marks;
}

TEST(SchemaRecord, HasItsPartsInEveryVersion) {
  for (uint8_t version = 1; version <= 14; ++version) {
    std::string expected;
    for (const Part& part : kParts)
      if (part.since <= version) expected += part.mark;
    EXPECT_EQ(parts_of(decode_table_schema(record_of(version))), expected) << int{version};
  }
  for (const std::string& record : {record_of(14), from_hex(kSmallTable)})
    EXPECT_EQ(to_hex(encode_table_schema(decode_table_schema(record))), to_hex(record));
  EXPECT_FALSE(decode_table_schema(record_of(8).substr(0, record_of(8).size() - 1)).strict);
}

// Whatever of a record is missing or was changed: there is an error, or a schema like any other.
TEST(SchemaRecord, RefusesWhatNobodyWrote) {
  const std::string whole = record_of(14);
  for (size_t length = 0; length < whole.size(); ++length)
    EXPECT_NE(failure_of([&] { decode_table_schema(whole.substr(0, length)); }), "") << length;
  for (size_t bit = 0; bit < whole.size() * 8; ++bit) {
    std::string record = whole;
    record[bit / 8] = static_cast<char>(record[bit / 8] ^ 1 << bit % 8);
    std::optional<TableSchema> table;
    if (!failure_of([&] { table = decode_table_schema(record); }).empty()) continue;
    EXPECT_EQ(failure_of([&] { decode_table_schema(encode_table_schema(*table)); }), "") << bit;
  }

  const struct {
    const char* bytes;  // the first of these in the record...
    const char* changed;
    const char* failure;
  } cases[] = {
      {"0e", "0f", "invalid schema version"},
      {"0400 0000", "1000 0000", "unknown data type tag"},
      {"04 00 0000 0100 76", "04 00 0100 0100 76", "schema columns are not in order"},
      {"0100 0000 0200 0100 69", "0100 0300 0200 0100 69",
       "schema metadata names a column that is not there"},
      {"0100 31", "0100 2b", "cannot parse DEFAULT expression: +"},
      {"02 02000000", "03 02000000", "unknown GENERATED kind tag"},
      {"00 03 02", "00 04 02", "unknown IndexKind tag"},
      {"00 03 02", "00 03 03", "unknown ANN metric tag"},
      {"00 03 02", "00 02 01", "FTS index requires a TEXT or TSVECTOR column, got VECTOR(2)"},
      {"0100 0100 01000000", "0100 0500 01000000", "schema metadata names a column that is not there"},
  };
  for (const auto& [bytes, changed, failure] : cases) {
    std::string record = whole;
    const size_t place = record.find(from_hex(bytes));
    ASSERT_NE(place, std::string::npos) << bytes;
    record.replace(place, from_hex(bytes).size(), from_hex(changed));
    EXPECT_EQ(failure_of([&] { decode_table_schema(record); }), std::string("invalid value: ") + failure);
  }
}

TEST(SchemaRecord, RefusesWhatCannotBeStored) {
  TableSchema table = decode_table_schema(from_hex(kSmallTable));
  table.columns[1].check = StoredExpr{function("F", expr_list(InputRefExpr{1}))};
  EXPECT_EQ(failure_of([&] { encode_table_schema(table); }),
            "invalid value: runtime-bound columns cannot be stored in schema definitions");
  table.columns[1].check.reset();
  table.name = std::string(65'536, 'x');
  EXPECT_EQ(failure_of([&] { encode_table_schema(table); }),
            "invalid value: schema metadata field exceeds 65535 bytes or entries");
}

TEST(ObjectRecords, HaveTheirBytes) {
  const std::string view = from_hex("01 010076 08000000 53454c4543542031 0100 010061");
  EXPECT_EQ(encode_view_record({"v", "SELECT 1", {"a"}}), view);
  EXPECT_EQ(encode_view_record(decode_view_record(view + "more")), view);

  const TriggerDef trigger = {.name = "r",
                              .table = "t",
                              .timing = TriggerTiming::After,
                              .events = {{TriggerEvent::Delete, {}}, {TriggerEvent::Update, {"a"}}},
                              .granularity = TriggerGranularity::ForEachStatement,
                              .referencing = TransitionTables{"n", {}},
                              .when_sql = "1",
                              .body_sql = "2",
                              .created = 258};
  const std::string record = from_hex(
      "01 010072 01 0200 01 02 0100 010061 010074 01 01 01006e 0000 01 01000000 31 01000000 32 01 "
      "0201000000000000");
  EXPECT_EQ(to_hex(encode_trigger_record(trigger)), to_hex(record));
  EXPECT_EQ(to_hex(encode_trigger_record(decode_trigger_record(record))), to_hex(record));

  const std::string matview = from_hex("01 01006d 01000000 31 010073 01 0201000000000000");
  EXPECT_EQ(to_hex(encode_matview_record({"m", "1", "s", true, 258})), to_hex(matview));
  EXPECT_EQ(to_hex(encode_matview_record(decode_matview_record(matview))), to_hex(matview));

  const struct {
    std::string record;
    const char* failure;
  } cases[] = {{"", "invalid trigger definition version"},
               {from_hex("02"), "invalid trigger definition version"},
               {from_hex("01"), "truncated schema metadata"},
               {from_hex("01 0000 03"), "invalid trigger timing tag"},
               {from_hex("01 0000 00 0100 03"), "invalid trigger event tag"},
               {from_hex("01 0000 00 ffff 01"), "truncated schema metadata"},
               {from_hex("01 0000 00 0000 0000 02"), "invalid trigger granularity tag"}};
  for (const auto& [bytes, failure] : cases)
    EXPECT_EQ(failure_of([&, &bytes = bytes] { decode_trigger_record(bytes); }),
              std::string("invalid value: ") + failure);
}

}  // namespace
}  // namespace vorlane
