#include <gtest/gtest.h>

#include <numeric>

#include "base/cancel.h"
#include "base/ordered_set.h"
#include "base/storage_error.h"
#include "sql/encoding/decode_plan.h"
#include "sql/encoding/leaf_columns.h"
#include "sql/encoding/missing_column.h"
#include "sql/value/compare.h"
#include "sql/value/sql_error.h"
#include "support/changing_table.h"

namespace vorlane {
namespace {

const StatementContext kStatement;

std::string text_of(const Row& row) {
  std::string text;
  for (const Value& value : row) text += value.debug_text() + " ";
  return text;
}

void expect_identical(const Row& got, const Row& expected) {
  ASSERT_TRUE(std::ranges::equal(got, expected, values_identical)) << text_of(got) << "\ninstead of\n"
                                                                   << text_of(expected);
}

std::vector<ColumnPosition> some_columns(RandomValues& random, const TableSchema& table) {
  std::vector<ColumnPosition> columns(random.below(table.columns.size() + 1));
  for (ColumnPosition& column : columns)
    column = static_cast<ColumnPosition>(random.below(table.columns.size()));
  return columns;
}

std::vector<ColumnPosition> some_null_tests(RandomValues& random, const TableSchema& table) {
  std::vector<ColumnPosition> columns =
      random.below(2) == 0 ? some_columns(random, table) : std::vector<ColumnPosition>();
  make_ordered_set(columns);
  return columns;
}

// Some of the rows, decoded at once, are what each is by itself, up to the first that fails.
void check_leaf_columns(RandomValues& random, LeafColumns& columns, const TableSchema& table,
                        std::span<const LeafCell> cells) {
  const DecodePlan plan(table, some_columns(random, table), some_null_tests(random, table));
  columns.clear();
  Batch batch{.size = cells.size(), .columns = std::vector<Column>(table.columns.size())};
  for (uint16_t place = 0; place < cells.size(); ++place)
    if (random.below(4) != 0) batch.rows.push_back(place);
  const std::vector<uint16_t> places = batch.rows;
  const std::exception_ptr failure = columns.decode(plan, cells, batch, kStatement);
  ASSERT_EQ(failure != nullptr, batch.rows.size() < places.size());
  if (random.below(2) == 0) columns.finish(batch);
  const auto decode_alone = [&](size_t place) {
    return plan.decode_row(cells[place].key, cells[place].value, kStatement);
  };
  Row row;
  for (const uint16_t place : batch.rows) {
    batch.read_row(place, row);
    expect_identical(row, decode_alone(place));
  }
  if (failure) {
    EXPECT_THROW(decode_alone(places[batch.rows.size()]), SqlError);
  }
}

std::vector<LeafCell> cells_of(const ChangingTable& table) {
  std::vector<LeafCell> cells;
  for (const ChangingTable::Entry& entry : table.entries())
    cells.push_back({.key = entry.key, .value = entry.row});
  return cells;
}

// Every way to read a row, whatever the columns were when it was written.
void check_readers(RandomValues& random, const ChangingTable& table, const ChangingTable::Entry& entry) {
  const TableSchema& schema = table.schema();
  const Row expected = table.expected(entry);
  expect_identical(DecodePlan::of_whole_row(schema).decode_row(entry.key, entry.row, kStatement), expected);

  // Some columns first, with everything else untouched, and then the others.
  const Value mark = Value::text("untouched");
  Row values(schema.columns.size(), mark);
  const DecodePlan first(schema, some_columns(random, schema), some_null_tests(random, schema));
  first.decode_row(entry.key, entry.row, values, kStatement);
  for (ColumnPosition column = 0; column < values.size(); ++column) {
    const Value& value = expected[column];
    const Value tested = value.is_null() ? Value() : Value::boolean(true);
    expect_identical({values[column]}, {!std::ranges::binary_search(first.columns(), column) ? mark
                                        : first.only_tests(column)                           ? tested
                                                                                             : value});
  }
  std::vector<ColumnPosition> all(schema.columns.size());
  std::iota(all.begin(), all.end(), ColumnPosition{0});
  DecodePlan rest(schema, all);
  rest.leave_out(first);
  rest.decode_row(entry.key, entry.row, values, kStatement);
  expect_identical(values, expected);

  // Into an output row with some columns in another order.
  std::vector<DecodeTarget> outputs;
  for (const ColumnPosition column : all)
    if (!schema.columns[column].is_virtual() && random.below(2) == 0) outputs.push_back({column, 0});
  Row selected(outputs.size()), expected_selection(outputs.size());
  for (size_t i = 0; i < outputs.size(); ++i) {
    outputs[i].place = static_cast<uint32_t>((i + 1) % outputs.size());
    expected_selection[outputs[i].place] = expected[outputs[i].column];
  }
  ColumnDecoder(schema, outputs).decode(entry.key, entry.row, selected, kStatement);
  expect_identical(selected, expected_selection);
}

TEST(StoredRows, ReadAlikeWhateverTheColumnsWere) {
  RandomValues random(21);
  LeafColumns columns;
  for (int round = 0; round < 60; ++round) {
    ChangingTable table(random);
    for (int step = 0; step < 40; ++step) {
      const uint64_t choice = random.below(10);
      if (choice < 2)
        table.add_column();
      else if (choice < 4)
        table.drop_column();
      else
        table.insert_row();
    }
    for (const ChangingTable::Entry& entry : table.entries()) {
      check_readers(random, table, entry);
      if (HasFatalFailure()) return;
    }
    for (int row = 0; row < 100; ++row) table.insert_row();
    for (int plan = 0; plan < 20; ++plan)
      check_leaf_columns(random, columns, table.schema(), cells_of(table));
  }
}

// Bytes from a peer may be anything: they are refused or read as something, never past their end.
TEST(StoredRows, SurviveDamage) {
  RandomValues random(22);
  LeafColumns columns;
  for (int round = 0; round < 1000; ++round) {
    ChangingTable table(random);
    for (int step = 0; step < 6; ++step) random.below(2) == 0 ? table.add_column() : table.insert_row();
    for (int row = 0; row < 4; ++row) table.insert_row();
    for (int plan = 0; plan < 20; ++plan) {
      std::vector<LeafCell> cells = cells_of(table);
      std::string_view& value = cells[random.below(cells.size())].value;
      std::vector<char> row(value.begin(),
                            random.below(2) == 0 ? value.end() : value.begin() + random.below(value.size()));
      if (!row.empty()) row[random.below(row.size())] = static_cast<char>(random.below(256));
      value = {row.data(), row.size()};
      check_leaf_columns(random, columns, table.schema(), cells);
    }
  }
}

// A table with the key `id`, a NOT NULL column `a` and whatever the test adds; its rows were written when
// there was nothing but the key.
struct OldTable {
  explicit OldTable(TableColumn added) {
    table.columns = {{.name = "id", .data_type = ValueTag::Integer}, std::move(added)};
    table.columns[1].position = 1;
    table.compute_layout();
    encode_key_value(Value::integer(int64_t{1} << 62), key);
    encode_row({}, row);
  }

  std::string failure_of(const DecodePlan& plan, const StatementContext& context = kStatement) const {
    try {
      plan.decode_row(key, row, context);
      return "none";
    } catch (const Error& error) {
      return error.what();
    }
  }

  TableSchema table{.name = "t", .primary_key = {0}};
  std::string key, row;
};

TEST(StoredRows, FailWhereAColumnCannotBeWorkedOut) {
  const Expr null = LiteralExpr{}, text = LiteralExpr{Value::text("x")};
  const Expr overflow = binary(ColumnExpr{"id"}, BinOp::Mul, LiteralExpr{Value::integer(4)});
  const char* null_message =
      "invalid value: VIRTUAL generated column at position 1 produced NULL but is NOT NULL";
  const struct {
    TableColumn column;
    std::string chosen, whole_row;  // the failure of a plan for the column, and of one for whole rows
  } cases[] = {
      {{.nullable = false, .default_value = StoredExpr{null}},
       "NOT NULL constraint failed: a",
       "NOT NULL constraint failed: a"},
      {{.default_value = StoredExpr{text}},
       "type mismatch: expected INTEGER, got TEXT for column 'a'",
       "type mismatch: expected INTEGER, got TEXT for column 'a'"},
      {{.nullable = false}, "none", "none"},
      {{.nullable = false, .generated = StoredExpr{null}, .generated_kind = GeneratedKind::Virtual},
       null_message,
       "none"},
      {{.generated = StoredExpr{overflow}, .generated_kind = GeneratedKind::Virtual},
       "integer overflow",
       "integer overflow"},
  };
  for (auto [column, chosen, whole_row] : cases) {
    column.name = "a";
    column.data_type = ValueTag::Integer;
    const OldTable old(column);
    EXPECT_EQ(old.failure_of(DecodePlan(old.table, {1})), chosen);
    EXPECT_EQ(old.failure_of(DecodePlan::of_whole_row(old.table)), whole_row);
  }

  CancelFlag flag;
  flag.trip();
  const OldTable old({.name = "a",
                      .data_type = ValueTag::Integer,
                      .default_value = StoredExpr{LiteralExpr{Value::integer(7)}}});
  EXPECT_EQ(old.failure_of(DecodePlan(old.table, {1}), {.cancel = &flag}),
            StorageError(StorageError::Interrupted).what());
}

}  // namespace
}  // namespace vorlane
