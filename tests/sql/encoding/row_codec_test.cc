#include "sql/encoding/row_codec.h"

#include <gtest/gtest.h>

#include "sql/encoding/row_excerpt.h"
#include "sql/encoding/row_layout.h"
#include "sql/encoding/row_patch.h"
#include "sql/value/compare.h"
#include "sql/value/sql_error.h"
#include "support/hex.h"
#include "support/random_value.h"

namespace vorlane {
namespace {

std::string encoded(const Row& values) {
  std::string row = "left over";
  encode_row(values, row);
  return row;
}

// Every slot, and NULL for those that the row lacks.
Row decoded(std::string_view row, size_t slots) {
  const RowLayout no_table;
  SlotFinder finder(no_table, row);
  Row values;
  for (size_t slot = 0; slot < slots; ++slot) values.push_back(finder.find(slot).decode());
  return values;
}

void expect_rows_identical(const Row& a, const Row& b) {
  ASSERT_EQ(a.size(), b.size());
  for (size_t i = 0; i < a.size(); ++i)
    ASSERT_TRUE(values_identical(a[i], b[i])) << a[i].debug_text() << " and " << b[i].debug_text();
}

TEST(RowCodec, WritesTheseBytes) {
  const struct {
    Row row;
    const char* bytes;
  } cases[] = {
      {{}, "00 80"},
      {Row(9), "09 80 FF 01"},
      {{Value::integer(-2), Value::text("hi"), Value()},
       "03 80 04 04 FE FF FF FF FF FF FF FF 02 02 00 00 00 68 69"},
      {{Value::array({Value::integer(1), Value(), Value::text("x")})},
       "01 80 00 0E 16 00 00 00 03 00 00 00 00 04 01 00 00 00 00 00 00 00 FF 00 02 01 00 00 00 78"},
      {{Value::vector(std::vector<float>{1}), Value::date(-1)},
       "02 80 00 0F 06 00 00 00 01 00 00 00 80 3F 07 FF FF FF FF"},
  };
  for (const auto& [row, bytes] : cases) {
    EXPECT_EQ(to_hex(encoded(row)), to_hex(from_hex(bytes)));
    expect_rows_identical(decoded(from_hex(bytes), row.size()), row);
  }
  const std::string with_length = from_hex("01 00 00 04 08 00 00 00 05 00 00 00 00 00 00 00");
  EXPECT_EQ(decoded(with_length, 1)[0].as_integer(), 5);
}

TEST(RowCodec, RefusesTheseBytes) {
  const struct {
    const char *bytes, *message;
  } cases[] = {
      {"01", "row data too short"},
      {"09 80 00", "truncated null bitmap"},
      {"01 80 00", "truncated column data"},
      {"01 80 00 02 01", "truncated column data"},
      {"01 80 00 02 02 00 00 00 61", "truncated column value"},
      {"01 80 00 02 01 00 00 00 FE", "invalid UTF-8 in column"},
      {"01 80 00 0A 01 00 00 00 FE", "invalid UTF-8 in JSON column"},
      {"01 00 00 04 01 00 00 00 05", "invalid fixed-width column length"},
      {"01 80 00 00 00 00 00 00", "unknown column type tag: 0"},
      {"01 80 00 0E 01 00 00 00 01", "truncated array length"},
      {"01 80 00 0E 05 00 00 00 02 00 00 00 FF", "truncated array elements"},
      {"01 80 00 0E 05 00 00 00 01 00 00 00 01", "invalid array element marker"},
      {"01 80 00 0E 05 00 00 00 01 00 00 00 00", "truncated array element"},
      {"01 80 00 0E 06 00 00 00 01 00 00 00 00 04", "truncated fixed-width array element"},
      {"01 80 00 0E 06 00 00 00 01 00 00 00 00 02", "truncated array element length"},
      {"01 80 00 0E 0A 00 00 00 01 00 00 00 00 02 01 00 00 00", "truncated variable-width array element"},
      {"01 80 00 0F 01 00 00 00 01", "truncated vector"},
      {"01 80 00 0F 02 00 00 00 01 00", "truncated vector payload"},
  };
  for (const auto& [bytes, message] : cases) {
    try {
      decoded(from_hex(bytes), 1);
      ADD_FAILURE() << bytes << " is accepted";
    } catch (const SqlError& error) {
      EXPECT_EQ(error.what(), std::string("invalid value: ") + message) << bytes;
    }
  }
}

TEST(RowCodec, ReadsAndChangesWhatItWrote) {
  RandomValues random(9);
  for (int round = 0; round < 3000; ++round) {
    Row row(random.below(20));
    for (Value& value : row) value = random.any();
    std::string bytes = encoded(row);
    expect_rows_identical(decoded(bytes, row.size()), row);

    const size_t slot = random.below(25);
    row.resize(std::max(row.size(), slot + 1));
    row[slot] = random.any();
    std::string changed;
    set_encoded_row_column(bytes, slot, row[slot], changed);
    expect_rows_identical(decoded(changed, row.size()), row);
  }
  std::string changed;
  EXPECT_THROW(set_encoded_row_column(encoded({}), kMaxRowSlots, Value(), changed), SqlError);
}

// What is there when it says so is what the whole row has, also in rows that nobody wrote.
TEST(RowCodec, KnowsWhatTheBeginningOfARowHas) {
  constexpr size_t kLongest = 20'000;
  RandomValues random(4);
  size_t early = 0;
  for (int round = 0; round < 3000; ++round) {
    Row row(1 + random.below(12));
    for (Value& value : row)
      value = random.below(3) == 0 ? Value::blob(std::string(random.below(kLongest), 'x')) : random.any();
    std::string bytes = encoded(row);
    if (random.below(4) == 0) bytes[random.below(bytes.size())] ^= static_cast<char>(1 + random.below(255));
    std::vector<uint32_t> slots;
    for (uint32_t slot = 0; slot < row.size() + 2; ++slot)
      if (random.below(3) == 0) slots.push_back(slot);

    const std::string beginning = bytes.substr(0, random.below(bytes.size() + 1));
    if (!StoredRow::has_slots(beginning, slots)) continue;
    early += beginning.size() < bytes.size();
    const RowLayout no_table;
    SlotFinder whole(no_table, bytes), cut(no_table, beginning);
    for (const uint32_t slot : slots) {
      const SlotContent expected = whole.find(slot), found = cut.find(slot);
      ASSERT_EQ(std::tuple(found.state, found.tag, found.payload()),
                std::tuple(expected.state, expected.tag, expected.payload()));
    }
  }
  EXPECT_GT(early, 500);
}

// An excerpt is decoded as the row would be, by whoever wants nothing that it lacks.
TEST(RowExcerpt, HasTheShortCellsOfALongRow) {
  RandomValues random(5);
  std::string stored;
  size_t with_long_cells = 0;
  for (int round = 0; round < 5000; ++round) {
    Row row(1 + random.below(round % 2 == 0 ? 8 : 80));
    for (Value& value : row)
      value = random.below(4) == 0 ? Value::text(std::string(random.below(3000), 'x')) : random.any();
    std::string bytes = encoded(row);
    const bool is_damaged = random.below(8) == 0;
    if (is_damaged) bytes[random.below(bytes.size())] ^= static_cast<char>(1 + random.below(255));
    const size_t seen = random.below(2) == 0 ? bytes.size() : random.below(bytes.size() + 1);
    RowExcerpt::write(std::string_view(bytes).substr(0, seen), stored);
    const RowExcerpt excerpt(stored);
    if (excerpt.row().empty()) continue;
    EXPECT_EQ(excerpt.seen(), seen);

    const RowLayout no_table;
    for (uint32_t slot = 0; slot < row.size(); ++slot) {
      if (!excerpt.has({&slot, 1})) continue;
      if (is_damaged) {
        try {
          SlotFinder(no_table, excerpt.row()).find(slot).decode();
        } catch (const SqlError&) {
        }
        continue;
      }
      ASSERT_TRUE(values_identical(SlotFinder(no_table, excerpt.row()).find(slot).decode(), row[slot]));
      with_long_cells += excerpt.row().size() + 1000 < bytes.size();
    }
  }
  EXPECT_GT(with_long_cells, 3000);
}

TEST(RowCodec, OverwritesWhatTakesTheSameRoom) {
  const struct {
    Value old_value, new_value;
    bool fits;
  } cases[] = {
      {Value::integer(5), Value::integer(9), true},    {Value::text("ab"), Value::text("cd"), true},
      {Value::text("ab"), Value::text("abc"), false},  {Value::date(1), Value::text("abcd"), false},
      {Value::integer(5), Value::timestamp(5), false}, {Value::integer(5), Value(), false},
  };
  for (const auto& [old_value, new_value, fits] : cases) {
    std::string row = encoded({Value::boolean(true), old_value, Value::text("behind")});
    EXPECT_EQ(try_overwrite_cell(row, RowLayout(), 1, new_value), fits);
    expect_rows_identical(decoded(row, 3),
                          {Value::boolean(true), fits ? new_value : old_value, Value::text("behind")});
  }
}

}  // namespace
}  // namespace vorlane
