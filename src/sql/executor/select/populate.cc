#include "sql/executor/select/populate.h"

#include <cmath>

#include "base/cancel.h"
#include "sql/eval/cast.h"
#include "sql/json/convert.h"
#include "sql/value/number_text.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// A member as a value that CAST takes. A number that is too large for a REAL has none.
Value to_scalar(const JsonValue& member, const CancelFlag* cancel) {
  if (member.kind() == JsonValue::Bool) return Value::boolean(member.boolean());
  if (member.kind() != JsonValue::Number) return json_to_text(member, cancel);
  if (const auto integer = member.integer<int64_t>()) return Value::integer(*integer);
  const auto real = read_float<double>(member.number());
  return real && std::isfinite(*real) ? Value::real(*real) : Value();
}

Value to_column(const JsonValue& member, DataType type, const CancelFlag* cancel) {
  if (member.is_null()) return Value();
  if (type == ValueTag::Json || type == ValueTag::Jsonb) return json_to_value(member, type, cancel);
  return eval_cast(to_scalar(member, cancel), type, cancel);
}

Row populate_row(const TableSchema& table, const JsonValue& object, const CancelFlag* cancel) {
  Row row;
  row.reserve(table.columns.size());
  for (const TableColumn& column : table.columns) {
    const JsonValue* member = object.find(column.name);
    row.push_back(member != nullptr ? to_column(*member, column.data_type, cancel) : Value());
  }
  return row;
}

}  // namespace

std::vector<Row> populate_record(const TableSchema& table, const Value& document, const CancelFlag* cancel) {
  if (document.is_null()) return {};
  poll_cancel(cancel);
  const JsonValue object = parse_json_operand(document, cancel);
  if (object.kind() != JsonValue::Object) throw invalid_value("jsonb_populate_record requires JSON object");
  return {populate_row(table, object, cancel)};
}

std::vector<Row> populate_recordset(const TableSchema& table, const Value& document,
                                    const CancelFlag* cancel) {
  if (document.is_null()) return {};
  poll_cancel(cancel);
  const JsonValue array = parse_json_operand(document, cancel);
  if (array.kind() != JsonValue::Array) throw invalid_value("jsonb_populate_recordset requires JSON array");
  std::vector<Row> rows;
  rows.reserve(array.array().size());
  CancelTicker ticker(cancel);
  for (const JsonValue& element : array.array()) {
    ticker.tick();
    if (element.kind() != JsonValue::Object)
      throw invalid_value("jsonb_populate_recordset array elements must be objects");
    rows.push_back(populate_row(table, element, cancel));
  }
  return rows;
}

}  // namespace vorlane
