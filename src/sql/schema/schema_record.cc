#include "sql/schema/schema_record.h"

#include <fmt/format.h>

#include <algorithm>

#include "sql/parser/parse.h"
#include "sql/schema/index_check.h"
#include "sql/schema/index_guard.h"
#include "sql/schema/record_bytes.h"
#include "sql/schema/system_rules.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"
#include "sql/value/stored_tag.h"

namespace vorlane {
namespace {

constexpr uint8_t kVersion = 14;

// Each part of the record has its writer and its reader side by side.

// --- What several parts have.

void put_positions(RecordWriter& out, const std::vector<uint16_t>& positions) {
  out.put_list(positions, [](RecordWriter& out, uint16_t position) { out.put<uint16_t>(position); });
}
std::vector<uint16_t> take_positions(RecordReader& in) {
  return in.take_list([](RecordReader& in) { return in.take<uint16_t>(); });
}

// The expression that a record holds as text. `role` names it when it is none.
StoredExpr parse_text(const std::string& sql, const char* role) {
  try {
    return {parse_stored_expression(sql), sql};
  } catch (const SqlError&) {
    throw invalid_value(fmt::format("cannot parse {}: {}", role, sql));
  }
}

// --- Columns.

void put_type(RecordWriter& out, DataType type) {
  out.put_code(stored_tag(type.tag));
  if (type.tag == ValueTag::Vector) out.put<uint16_t>(type.dimension);
}
DataType take_type(RecordReader& in) {
  const auto stored = in.take_code<StoredTag>(16, "unknown data type tag");
  auto tag = ValueTag::Null;
  while (stored_tag(tag) != stored) tag = static_cast<ValueTag>(static_cast<uint8_t>(tag) + 1);
  return {tag, tag == ValueTag::Vector ? in.take<uint16_t>() : uint16_t{0}};
}

void put_column(RecordWriter& out, const TableColumn& column) {
  out.put_short_text(column.name);
  put_type(out, column.data_type);
  out.put_code(column.nullable);
  out.put<uint16_t>(column.position);
}
TableColumn take_column(RecordReader& in) {
  TableColumn column;
  column.name = in.take_short_text();
  column.data_type = take_type(in);
  column.nullable = in.take_flag();
  column.position = in.take<uint16_t>();
  return column;
}

enum ColumnTexts : uint8_t { kDefault = 1, kCheck = 2 };

void put_column_texts(RecordWriter& out, const TableColumn& column) {
  out.put_code((column.default_value ? kDefault : 0) | (column.check ? kCheck : 0));
  if (column.default_value) out.put_short_text(column.default_value->sql);
  if (!column.check) return;
  out.put_short_text(column.check->sql);
  out.put_optional_text(column.check_name);
}
void take_column_texts(RecordReader& in, TableColumn& column) {
  const auto texts = in.take<uint8_t>();
  if ((texts & kDefault) != 0) column.default_value = parse_text(in.take_short_text(), "DEFAULT expression");
  if ((texts & kCheck) == 0) return;
  column.check = parse_text(in.take_short_text(), "CHECK expression");
  column.check_name = in.take_optional_text();
}

// 0 for a plain column, else one more than the kind.
void put_generation(RecordWriter& out, const TableColumn& column) {
  out.put_code(column.generated_kind ? 1 + static_cast<int>(*column.generated_kind) : 0);
  if (column.generated_kind) out.put_long_text(column.generated->sql);
}
void take_generation(RecordReader& in, TableColumn& column) {
  const auto code = in.take<uint8_t>();
  if (code == 0) return;
  column.generated = parse_text(in.take_long_text(), "GENERATED expression");
  if (code > 2) throw invalid_value("unknown GENERATED kind tag");
  column.generated_kind = static_cast<GeneratedKind>(code - 1);
}

Collation take_collation(RecordReader& in) { return in.take_code<Collation>(4, "unknown collation tag"); }

// --- Constraints of the table.

void put_check(RecordWriter& out, const TableCheckConstraint& check) {
  out.put_optional_text(check.name);
  out.put_short_text(check.condition.sql);
}
TableCheckConstraint take_check(RecordReader& in) {
  TableCheckConstraint check;
  check.name = in.take_optional_text();
  check.condition = parse_text(in.take_short_text(), "CHECK expression");
  return check;
}

void put_foreign_key(RecordWriter& out, const TableForeignKey& key) {
  out.put_optional_text(key.name);
  put_positions(out, key.columns);
  out.put_short_text(key.foreign_table);
  out.put_names(key.referred_columns);
}
TableForeignKey take_foreign_key(RecordReader& in) {
  TableForeignKey key;
  key.name = in.take_optional_text();
  key.columns = take_positions(in);
  key.foreign_table = in.take_short_text();
  key.referred_columns = in.take_names();
  return key;
}

void put_actions(RecordWriter& out, const TableForeignKey& key) {
  out.put_code(key.on_delete);
  out.put_code(key.on_update);
}
void take_actions(RecordReader& in, TableForeignKey& key) {
  key.on_delete = in.take_code<ReferentialAction>(5, "unknown FK on_delete tag");
  key.on_update = in.take_code<ReferentialAction>(5, "unknown FK on_update tag");
}

void put_deferral(RecordWriter& out, const TableForeignKey& key) {
  out.put_code((key.deferrable ? 1 : 0) | (key.initially_deferred ? 2 : 0));
}
void take_deferral(RecordReader& in, TableForeignKey& key) {
  const auto bits = in.take<uint8_t>();
  key.deferrable = (bits & 1) != 0;
  key.initially_deferred = (bits & 2) != 0;
}

// --- Indexes.

// Stands for the column of a key that is computed.
constexpr ColumnPosition kComputed = 0xFFFF;

void put_index(RecordWriter& out, const IndexDef& index) {
  out.put_short_text(index.name);
  out.put_list(index.keys, [](RecordWriter& out, const IndexKey& key) {
    const auto* column = std::get_if<KeyColumn>(&key);
    out.put<uint16_t>(column != nullptr ? column->position : kComputed);
  });
  out.put_code(index.unique);
}
IndexDef take_index(RecordReader& in) {
  IndexDef index;
  index.name = in.take_short_text();
  // Unless there is a guard, or `decode_table_schema` sees that it needs none.
  index.state = IndexState::Outdated;
  index.keys = in.take_list([](RecordReader& in) { return IndexKey(KeyColumn{in.take<uint16_t>()}); });
  index.unique = in.take_flag();
  return index;
}

// The text of an expression by which an index is filled, guarded against versions that would fill it
// otherwise.
std::string guarded_text(const std::string& sql, const TableSchema& table, const IndexDef& index) {
  return with_guard({sql, index.state == IndexState::Current ? least_state(table, index) : index.state});
}
StoredExpr parse_guarded_text(const std::string& stored, const char* role, IndexDef& index) {
  const auto [sql, state, failed_at_guard] = without_guard(stored);
  if (state != IndexState::Outdated) index.state = state;
  index.has_other_rules |= failed_at_guard;
  return parse_text(sql, role);
}

// An index may need the guard for a VIRTUAL column, and have no expression of its own. So where it has every
// row, the guard stands around this.
const char* const kEveryRow = "TRUE";

void put_predicate(RecordWriter& out, const TableSchema& table, const IndexDef& index) {
  const std::string text = guarded_text(index.predicate ? index.predicate->sql : kEveryRow, table, index);
  const bool is_written = index.predicate || text != kEveryRow;
  out.put_code(is_written);
  if (is_written) out.put_long_text(text);
}
void take_predicate(RecordReader& in, IndexDef& index) {
  if (in.take<uint8_t>() != 1) return;
  StoredExpr predicate = parse_guarded_text(in.take_long_text(), "partial-index predicate", index);
  if (index.state == IndexState::Outdated || predicate.sql != kEveryRow)
    index.predicate = std::move(predicate);
}

void put_key_collations(RecordWriter& out, const IndexDef& index) {
  out.put_list(index.keys, [](RecordWriter& out, const IndexKey& key) {
    const auto* column = std::get_if<KeyColumn>(&key);
    out.put_code(column != nullptr ? column->collation : Collation::Binary);
  });
}
void take_key_collations(RecordReader& in, IndexDef& index) {
  const std::vector<Collation> collations = in.take_list(take_collation);
  for (size_t i = 0; i < std::min(collations.size(), index.keys.size()); ++i)
    std::get<KeyColumn>(index.keys[i]).collation = collations[i];
}

void put_kind(RecordWriter& out, const IndexDef& index) {
  out.put_code(index.kind.index());
  if (const auto* gin = std::get_if<GinKind>(&index.kind)) out.put_code(gin->op_class);
  if (const auto* fts = std::get_if<FtsKind>(&index.kind)) out.put_code(fts->config_id);
  if (const auto* ann = std::get_if<AnnKind>(&index.kind)) out.put_code(ann->metric);
}
void take_kind(RecordReader& in, IndexDef& index) {
  switch (in.take<uint8_t>()) {
    case 0:
      break;
    case 1:
      index.kind =
          GinKind{in.take_code<GinOpClass>(2, "unknown GIN opclass tag", "GIN index missing opclass tag")};
      break;
    case 2:
      index.kind = FtsKind{in.take<uint8_t>("FTS index missing config_id")};
      break;
    case 3:
      index.kind = AnnKind{in.take_code<Metric>(3, "unknown ANN metric tag", "ANN index missing metric tag")};
      break;
    default:
      throw invalid_value("unknown IndexKind tag");
  }
}

void put_computed_keys(RecordWriter& out, const TableSchema& table, const IndexDef& index) {
  const auto is_computed = [](const IndexKey& key) { return std::holds_alternative<StoredExpr>(key); };
  out.put_count(std::ranges::count_if(index.keys, is_computed));
  for (size_t i = 0; i < index.keys.size(); ++i) {
    if (!is_computed(index.keys[i])) continue;
    out.put<uint16_t>(static_cast<uint16_t>(i));
    out.put_long_text(guarded_text(std::get<StoredExpr>(index.keys[i]).sql, table, index));
  }
}
void take_computed_keys(RecordReader& in, IndexDef& index) {
  constexpr const char* kTruncated = "truncated index expression key";
  for (auto left = in.take<uint16_t>(); left > 0; --left) {
    const auto place = in.take<uint16_t>(kTruncated);
    const auto length = in.take<uint32_t>(kTruncated);
    StoredExpr key =
        parse_guarded_text(in.take_text(length, "truncated expression-key SQL"), "index expression", index);
    if (place < index.keys.size()) index.keys[place] = std::move(key);
  }
}

void put_filter_columns(RecordWriter& out, const IndexDef& index) {
  put_positions(out, index.ann_filter_cols);
}
void take_filter_columns(RecordReader& in, IndexDef& index) {
  index.ann_filter_cols =
      in.take_list([](RecordReader& in) { return in.take<uint16_t>("truncated ANN filter columns"); });
}

// Stands at the end of the record, where older versions read no further. They leave it out when they write
// one. So does who writes a table with an outdated index, which stays so to all that read the record.
void put_rules(RecordWriter& out, const TableSchema& table) {
  const auto follows = [&](const IndexDef& index) { return follows_system_rules(table, index); };
  if (std::ranges::none_of(table.indexes, &IndexDef::is_outdated) &&
      std::ranges::any_of(table.indexes, follows))
    out.put_short_text(system_rules());
}
void take_rules(RecordReader& in, TableSchema& table) {
  const std::string rules = in.at_end() ? "" : in.take_short_text();
  for (IndexDef& index : table.indexes)
    index.has_other_rules |= follows_system_rules(table, index) && rules != system_rules();
}

// --- The whole record.

bool depends_on_a_row(const Expr& expr) {
  return expr.kind() == ExprKind::BoundColumn || expr.kind() == ExprKind::InputRef;
}

bool is_computed_from_a_row(const IndexKey& key) {
  const auto* computed = std::get_if<StoredExpr>(&key);
  return computed != nullptr && any_expr(computed->expr, depends_on_a_row);
}

void check_expressions(const TableSchema& table) {
  const auto column_depends = [](const TableColumn& column) {
    return any_expr(column.default_value, depends_on_a_row) || any_expr(column.check, depends_on_a_row) ||
           any_expr(column.generated, depends_on_a_row);
  };
  const auto index_depends = [](const IndexDef& index) {
    return std::ranges::any_of(index.keys, is_computed_from_a_row) ||
           any_expr(index.predicate, depends_on_a_row);
  };
  if (std::ranges::any_of(table.columns, column_depends) ||
      any_expr(table.check_constraints, depends_on_a_row) ||
      std::ranges::any_of(table.indexes, index_depends))
    throw invalid_value("runtime-bound columns cannot be stored in schema definitions");
}

// Each part is there from the version on in which it appeared.
TableSchema take_schema(RecordReader& in, uint8_t version) {
  TableSchema table;
  table.name = in.take_short_text();
  table.columns = in.take_list(take_column);
  table.primary_key = take_positions(in);
  if (version >= 2) table.indexes = in.take_list(take_index);
  if (version >= 3) {
    in.take_each(table.columns, take_column_texts);
    table.check_constraints = in.take_list(take_check);
    table.foreign_keys = in.take_list(take_foreign_key);
  }
  if (version >= 4) table.dropped_slots = take_positions(in);
  if (version >= 5) in.take_each(table.columns, take_generation);
  if (version >= 6) {
    in.take_each(table.indexes, take_predicate);
    in.take_each(table.foreign_keys, take_actions);
  }
  if (version >= 11) in.take_each(table.foreign_keys, take_deferral);
  if (version >= 7) {
    for (TableColumn& column : table.columns) column.collation = take_collation(in);
    in.take_each(table.indexes, take_key_collations);
  }
  if (version >= 9) in.take_each(table.indexes, take_kind);
  if (version >= 14 || (version >= 7 && !in.at_end())) table.strict = in.take_flag();
  if (version >= 12) in.take_each(table.indexes, take_computed_keys);
  if (version >= 14) in.take_each(table.indexes, take_filter_columns);
  return table;
}

// Executors use positions and kinds without another look.
void check_references(const TableSchema& table) {
  const auto check = [&](ColumnPosition position) {
    if (position >= table.columns.size())
      throw invalid_value("schema metadata names a column that is not there");
  };
  for (size_t i = 0; i < table.columns.size(); ++i)
    if (table.columns[i].position != i) throw invalid_value("schema columns are not in order");
  std::ranges::for_each(table.primary_key, check);
  for (const TableForeignKey& key : table.foreign_keys) std::ranges::for_each(key.columns, check);
  for (const IndexDef& index : table.indexes) {
    for (const IndexKey& key : index.keys)
      if (const auto* column = std::get_if<KeyColumn>(&key)) check(column->position);
    std::ranges::for_each(index.ann_filter_cols, check);
    if (const auto problem = find_index_problem(table, index)) throw invalid_value(*problem);
  }
}

}  // namespace

std::string encode_table_schema(const TableSchema& table) {
  check_expressions(table);
  table.check_physical_layout();

  RecordWriter out;
  out.put_code(kVersion);
  out.put_short_text(table.name);
  out.put_list(table.columns, put_column);
  put_positions(out, table.primary_key);
  out.put_list(table.indexes, put_index);
  out.put_each(table.columns, put_column_texts);
  out.put_list(table.check_constraints, put_check);
  out.put_list(table.foreign_keys, put_foreign_key);
  put_positions(out, table.dropped_slots);
  out.put_each(table.columns, put_generation);
  out.put_each(table.indexes,
               [&table](RecordWriter& out, const IndexDef& index) { put_predicate(out, table, index); });
  out.put_each(table.foreign_keys, put_actions);
  out.put_each(table.foreign_keys, put_deferral);
  for (const TableColumn& column : table.columns) out.put_code(column.collation);
  out.put_each(table.indexes, put_key_collations);
  out.put_each(table.indexes, put_kind);
  out.put_code(table.strict);
  out.put_each(table.indexes,
               [&table](RecordWriter& out, const IndexDef& index) { put_computed_keys(out, table, index); });
  out.put_each(table.indexes, put_filter_columns);
  put_rules(out, table);
  return out.finish();
}

TableSchema decode_table_schema(std::string_view record) {
  const uint8_t version = record.empty() ? 0 : static_cast<uint8_t>(record.front());
  if (version == 0 || version > kVersion) throw invalid_value("invalid schema version");
  RecordReader in(record.substr(1));
  TableSchema table = take_schema(in, version);
  check_references(table);
  for (IndexDef& index : table.indexes)
    if (index.state <= IndexState::Current)
      index.state = index.state < least_state(table, index) ? IndexState::Outdated : IndexState::Current;
  take_rules(in, table);
  table.compute_layout();
  table.check_physical_layout();
  return table;
}

}  // namespace vorlane
