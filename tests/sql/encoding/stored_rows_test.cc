#include <gtest/gtest.h>

#include <numeric>

#include "base/cancel.h"
#include "base/storage_error.h"
#include "sql/encoding/decode_plan.h"
#include "sql/encoding/missing_column.h"
#include "sql/encoding/scan_filter.h"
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

Value read_alone(const TableSchema& table, const TableColumn& column, const ChangingTable::Entry& entry) {
  const StoredColumn stored(table, column.position);
  if (stored.in_key()) return stored.read_key(entry.key);
  const SlotContent content = stored.find_in_row(entry.row);
  return content.state != SlotContent::Missing ? content.decode()
                                               : missing_column_value(column, table.strict, kStatement);
}

// Every way to read a row, whatever the columns were when it was written.
void check_readers(RandomValues& random, const ChangingTable& table, const ChangingTable::Entry& entry) {
  const TableSchema& schema = table.schema();
  const Row expected = table.expected(entry);
  expect_identical(DecodePlan::of_whole_row(schema).decode_row(entry.key, entry.row, kStatement), expected);
  for (const TableColumn& column : schema.columns)
    if (!column.is_virtual())
      expect_identical({read_alone(schema, column, entry)}, {expected[column.position]});

  // Some columns first, with everything else untouched, and then the others.
  const Value mark = Value::text("untouched");
  Row values(schema.columns.size(), mark);
  const DecodePlan first(schema, some_columns(random, schema));
  first.decode_row(entry.key, entry.row, values, kStatement);
  for (size_t column = 0; column < values.size(); ++column)
    expect_identical({values[column]},
                     {std::ranges::binary_search(first.columns(), column) ? expected[column] : mark});
  std::vector<ColumnPosition> all(schema.columns.size());
  std::iota(all.begin(), all.end(), ColumnPosition{0});
  DecodePlan rest(schema, all);
  rest.remove_columns(first.columns());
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
  }
}

// Bytes from a peer may be anything: they are refused or read as something, never past their end.
TEST(StoredRows, SurviveDamage) {
  RandomValues random(22);
  for (int round = 0; round < 300; ++round) {
    ChangingTable table(random);
    for (int step = 0; step < 10; ++step) random.below(2) == 0 ? table.add_column() : table.insert_row();
    for (const ChangingTable::Entry& entry : table.entries()) {
      std::vector<char> row(entry.row.begin(), entry.row.end());
      row.resize(random.below(2) == 0 ? row.size() : random.below(row.size()));
      if (!row.empty()) row[random.below(row.size())] = static_cast<char>(random.below(256));
      const std::string_view damaged(row.data(), row.size());
      for (const TableColumn& column : table.schema().columns) {
        const ScanFilter filter{column.is_virtual() ? StoredColumn(table.schema(), 0)
                                                    : StoredColumn(table.schema(), column.position),
                                Value(), ColumnComparison{BinOp::Lt, random.value(column.data_type.tag), {}}};
        try {
          filter.passes(entry.key, damaged, kStatement);
          DecodePlan(table.schema(), {column.position}).decode_row(entry.key, damaged, kStatement);
        } catch (const SqlError&) {
        }
      }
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
       "type mismatch: expected INTEGER, got TEXT",
       "type mismatch: expected INTEGER, got TEXT"},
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
