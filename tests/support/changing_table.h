#pragma once

#include <algorithm>
#include <map>
#include <memory>

#include "sql/encoding/key_codec.h"
#include "sql/encoding/row_layout.h"
#include "sql/eval/cast.h"
#include "support/random_value.h"

namespace vorlane {

// A table that gains and loses columns while rows are written to it, with a plain model of what each row
// holds. Its key is `id`, sometimes with a second column; `odd` and `sum` are VIRTUAL.
class ChangingTable {
 public:
  struct Entry {
    std::string key, row;
    std::map<std::string, Value> written;
  };

  explicit ChangingTable(RandomValues& random) : random_(random) {
    TableSchema first{.name = "t", .primary_key = {0}};
    append(first, {.name = "id", .data_type = ValueTag::Integer, .nullable = false});
    append(
        first,
        {.name = "odd", .generated = StoredExpr{twice_plus_one()}, .generated_kind = GeneratedKind::Virtual});
    append(first, {.name = "sum",
                   .generated = StoredExpr{binary(ColumnExpr{"odd"}, BinOp::Add, ColumnExpr{"id"})},
                   .generated_kind = GeneratedKind::Virtual});
    for (TableColumn& column : first.columns) column.data_type = ValueTag::Integer;
    if (random.below(2) == 0) {
      first.primary_key = {3, 0};
      append(first, {.name = "place", .data_type = ValueTag::Text, .nullable = false});
    }
    install(std::move(first));
    for (int i = 0; i < 3; ++i) add_column();
  }

  const TableSchema& schema() const { return *schemas_.back(); }
  const std::vector<Entry>& entries() const { return entries_; }

  void add_column() {
    const auto type = static_cast<ValueTag>(1 + random_.below(15));
    TableColumn column{.name = "c" + std::to_string(names_++), .data_type = type};
    if (random_.below(2) == 0) {
      const Value value = default_value(type);
      if (type == ValueTag::Vector) column.data_type = value.data_type();
      column.default_value = StoredExpr{LiteralExpr{value}};
    }
    if (type == ValueTag::Text && random_.below(3) == 0) column.collation = Collation::NoCase;
    TableSchema changed = schema();
    append(changed, std::move(column));
    install(std::move(changed));
  }

  void drop_column() {
    TableSchema changed = schema();
    const size_t position = random_.below(changed.columns.size());
    if (!changed.columns[position].name.starts_with('c')) return;
    changed.dropped_slots.push_back(changed.slot_of(static_cast<ColumnPosition>(position)));
    std::ranges::sort(changed.dropped_slots);
    changed.columns.erase(changed.columns.begin() + static_cast<ptrdiff_t>(position));
    for (size_t i = 0; i < changed.columns.size(); ++i)
      changed.columns[i].position = static_cast<ColumnPosition>(i);
    install(std::move(changed));
  }

  void insert_row() {
    Row values;
    Entry entry;
    for (const TableColumn& column : schema().columns) {
      values.push_back(random_value(column));
      entry.written[column.name] = values.back();
    }
    for (const ColumnPosition part : schema().primary_key) encode_key_value(values[part], entry.key);
    RowLayout::of(schema()).encode(values, entry.row);
    entries_.push_back(std::move(entry));
  }

  // What the table's columns are now in one of its rows.
  Row expected(const Entry& entry) const {
    Row values;
    const int64_t id = entry.written.at("id").as_integer();
    for (const TableColumn& column : schema().columns) {
      const auto found = entry.written.find(column.name);
      if (column.is_virtual())
        values.push_back(Value::integer(column.name == "odd" ? 2 * id + 1 : 3 * id + 1));
      else if (found != entry.written.end())
        values.push_back(found->second);
      else
        values.push_back(column.default_value ? stored_default(column) : Value());
    }
    return values;
  }

 private:
  static Expr twice_plus_one() {
    return binary(binary(ColumnExpr{"id"}, BinOp::Mul, LiteralExpr{Value::integer(2)}), BinOp::Add,
                  LiteralExpr{Value::integer(1)});
  }
  static void append(TableSchema& table, TableColumn column) {
    column.position = static_cast<ColumnPosition>(table.columns.size());
    table.columns.push_back(std::move(column));
  }
  static Value stored_default(const TableColumn& column) {
    return *coerce_to(column.default_value->expr.as<LiteralExpr>()->value, column.data_type);
  }

  // A REAL column may well say DEFAULT 5.
  Value default_value(ValueTag type) {
    return random_.value(type == ValueTag::Real && random_.below(2) == 0 ? ValueTag::Integer : type);
  }

  Value random_value(const TableColumn& column) {
    if (column.name == "id") return Value::integer(static_cast<int64_t>(random_.below(1000)));
    if (column.nullable && random_.below(4) == 0) return Value();
    if (column.data_type.tag == ValueTag::Real && random_.below(8) == 0)
      return Value::real(std::numeric_limits<double>::quiet_NaN());
    return random_.value(column.data_type.tag);
  }

  void install(TableSchema table) {
    table.compute_layout();
    schemas_.push_back(std::make_unique<const TableSchema>(std::move(table)));
  }

  RandomValues& random_;
  std::vector<std::unique_ptr<const TableSchema>> schemas_;  // their readers outlive a change
  std::vector<Entry> entries_;
  int names_ = 0;
};

}  // namespace vorlane
