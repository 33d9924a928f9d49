#include "sql/executor/select/table_functions.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/ascii.h"
#include "base/cancel.h"
#include "sql/eval/cast.h"
#include "sql/eval/eval.h"
#include "sql/executor/subquery/subquery_slots.h"
#include "sql/json/convert.h"
#include "sql/tree/functions.h"
#include "sql/value/number_text.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// --- The parts of a document.

// A function that makes a row of each member of an object or of each element of an array.
struct JsonFunction {
  enum Output : uint8_t { Nothing, AsText, AsJson };

  std::string_view name;  // behind JSON_ or JSONB_
  JsonValue::Kind input;  // the members of an object have a key
  Output output;
};

constexpr JsonFunction kJsonFunctions[] = {
    {"EACH", JsonValue::Object, JsonFunction::AsJson},
    {"EACH_TEXT", JsonValue::Object, JsonFunction::AsText},
    {"OBJECT_KEYS", JsonValue::Object, JsonFunction::Nothing},
    {"ARRAY_ELEMENTS", JsonValue::Array, JsonFunction::AsJson},
    {"ARRAY_ELEMENTS_TEXT", JsonValue::Array, JsonFunction::AsText},
};

// One of them as it was called: what stands in its rows follows the name, not the argument.
class JsonCall {
 public:
  // Nothing when the name is none of them.
  static std::optional<JsonCall> find(const std::string& name) {
    const bool is_jsonb = starts_with_ignore_case(name, "JSONB_");
    if (!is_jsonb && !starts_with_ignore_case(name, "JSON_")) return std::nullopt;
    const std::string_view rest = std::string_view(name).substr(is_jsonb ? 6 : 5);
    const auto function = std::ranges::find_if(
        kJsonFunctions, [&](const JsonFunction& known) { return equals_ignore_case(known.name, rest); });
    if (function == std::end(kJsonFunctions)) return std::nullopt;
    return JsonCall(name, *function, is_jsonb ? ValueTag::Jsonb : ValueTag::Json);
  }

  std::vector<SourceColumn> columns() const {
    std::vector<SourceColumn> columns;
    if (function_.input == JsonValue::Object) columns.push_back({"key", ValueTag::Text});
    if (function_.output != JsonFunction::Nothing)
      columns.push_back({"value", function_.output == JsonFunction::AsText ? ValueTag::Text : type_});
    return columns;
  }

  std::vector<Row> run(std::span<const Value> args, const CancelFlag* cancel) const {
    poll_cancel(cancel);
    if (args.size() != 1) throw invalid_value(fmt::format("{} requires 1 argument", name_));
    if (args[0].is_null()) return {};
    const JsonValue document = parse_json_operand(args[0], cancel);
    if (document.kind() != function_.input)
      throw invalid_value(fmt::format("{} requires JSON {}", name_,
                                      function_.input == JsonValue::Object ? "object" : "array"));
    return function_.input == JsonValue::Object ? member_rows(document.object(), cancel)
                                                : element_rows(document.array(), cancel);
  }

 private:
  JsonCall(const std::string& name, const JsonFunction& function, ValueTag type)
      : name_(name), function_(function), type_(type) {}

  std::vector<Row> member_rows(const JsonObject& object, const CancelFlag* cancel) const {
    std::vector<Row> rows;
    rows.reserve(object.size());
    CancelTicker ticker(cancel);
    for (const JsonMember& member : object) {
      ticker.tick();
      Row& row = rows.emplace_back(1, Value::text(member.key));
      if (function_.output != JsonFunction::Nothing) row.push_back(to_value(member.value, cancel));
    }
    return rows;
  }

  std::vector<Row> element_rows(const JsonArray& array, const CancelFlag* cancel) const {
    std::vector<Row> rows;
    rows.reserve(array.size());
    CancelTicker ticker(cancel);
    for (const JsonValue& element : array) {
      ticker.tick();
      rows.emplace_back(1, to_value(element, cancel));
    }
    return rows;
  }

  Value to_value(const JsonValue& item, const CancelFlag* cancel) const {
    return function_.output == JsonFunction::AsText ? json_to_text(item, cancel)
                                                    : json_to_value(item, type_, cancel);
  }

  const std::string& name_;
  const JsonFunction& function_;
  ValueTag type_;
};

// --- Objects as rows of a table.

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

// A column gets the member of its name, converted as CAST does, and NULL when there is none.
Row populate_row(const TableSchema& table, const JsonValue& object, const CancelFlag* cancel) {
  Row row;
  row.reserve(table.columns.size());
  for (const TableColumn& column : table.columns) {
    const JsonValue* member = object.find(column.name);
    row.push_back(member != nullptr ? to_column(*member, column.data_type, cancel) : Value());
  }
  return row;
}

std::vector<Row> populate_record(const TableSchema& table, const JsonValue& object,
                                 const CancelFlag* cancel) {
  if (object.kind() != JsonValue::Object) throw invalid_value("jsonb_populate_record requires JSON object");
  return {populate_row(table, object, cancel)};
}

std::vector<Row> populate_recordset(const TableSchema& table, const JsonValue& array,
                                    const CancelFlag* cancel) {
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

struct PopulateFunction {
  std::string_view name;
  std::vector<Row> (*make_rows)(const TableSchema& table, const JsonValue& document,
                                const CancelFlag* cancel);
};

constexpr PopulateFunction kPopulateFunctions[] = {
    {"JSONB_POPULATE_RECORD", populate_record},
    {"JSONB_POPULATE_RECORDSET", populate_recordset},
};

const PopulateFunction* find_populate_function(std::string_view name) {
  for (const PopulateFunction& function : kPopulateFunctions)
    if (equals_ignore_case(function.name, name)) return &function;
  return nullptr;
}

// The table whose rows a call makes: its first argument is NULL::table.
TablePtr find_row_type(const Catalog& catalog, const PopulateFunction& function, std::span<const Expr> args) {
  if (args.size() != 2)
    throw invalid_value(fmt::format("{} requires 2 arguments: NULL::table_type, jsonb", function.name));
  const auto* record = args[0].as<TypedNullRecordExpr>();
  if (record == nullptr)
    throw invalid_value(fmt::format("{}: first argument must be NULL::table_type", function.name));
  TablePtr table = catalog.find_table(record->type_name);
  if (table == nullptr)
    throw SqlError(SqlError::TableNotFound,
                   fmt::format("row type '{}' (used in {})", record->type_name.view(), function.name));
  return table;
}

std::vector<SourceColumn> record_columns(const TableSchema& table) {
  std::vector<SourceColumn> columns;
  for (const TableColumn& column : table.columns) columns.push_back({column.name, column.data_type});
  return columns;
}

}  // namespace

bool is_table_function(const std::string& name, const std::optional<std::vector<Expr>>& args) {
  return args && (!args->empty() || find_function(ascii_upper(name), FunctionKind::Table) != nullptr);
}

std::optional<std::vector<SourceColumn>> table_function_columns(const Catalog& catalog,
                                                                const std::string& name,
                                                                std::span<const Expr> args) {
  if (const auto* populate = find_populate_function(name))
    return record_columns(*find_row_type(catalog, *populate, args));
  if (const auto call = JsonCall::find(name)) return call->columns();
  return std::nullopt;
}

Value evaluate_argument(const QueryContext& queries, const Expr& argument) {
  return eval_constant(evaluate_subqueries(queries, argument), queries.context);
}

Relation call_table_function(const QueryContext& queries, const std::string& name,
                             std::span<const Expr> args) {
  if (const auto* populate = find_populate_function(name)) {
    const TablePtr table = find_row_type(queries.catalog, *populate, args);
    const Value document = evaluate_argument(queries, args[1]);
    if (document.is_null()) return Relation(record_columns(*table));
    poll_cancel(queries.cancel());
    const JsonValue objects = parse_json_operand(document, queries.cancel());
    return {record_columns(*table), populate->make_rows(*table, objects, queries.cancel())};
  }
  const auto call = JsonCall::find(name);
  if (!call) throw SqlError(SqlError::Unsupported, fmt::format("table function: {}", name));
  std::vector<Value> values;
  for (const Expr& arg : args) values.push_back(evaluate_argument(queries, arg));
  return {call->columns(), call->run(values, queries.cancel())};
}

}  // namespace vorlane
