#include "python/result.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <ranges>

#include "base/quote.h"
#include "json/read.h"
#include "python/json.h"
#include "python/temporal.h"
#include "sql/json/jsonb.h"
#include "sql/value/check_stack.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

PyRef interval_to_python(const Interval& interval) {
  return make_dict({{"months", to_python(interval.months)},
                    {"days", to_python(interval.days)},
                    {"micros", to_python(interval.micros)}});
}

PyRef json_text_to_python(std::string_view text) {
  const auto json = read_json(text);
  return json ? to_python(*json) : to_python(text);
}

PyRef jsonb_to_python(std::string_view bytes) {
  std::optional<JsonValue> json;
  try {
    json = jsonb_to_json_value(bytes);
  } catch (const SqlError&) {  // damaged
    return bytes_to_python(bytes);
  }
  return to_python(*json);
}

PyRef cell_to_python(const Column& column, size_t row) {
  if (column.form == Column::Values) return sql_value_to_py(column.values()[row]);
  if (column.is_null(row)) return none();
  if (column.type == ValueTag::Integer) return to_python(column.numbers()[row]);
  if (column.form == Column::Texts) return to_python(column.texts()[row]);
  return sql_value_to_py(column.at(row));
}

// A list of what `make(row)` makes for the number of each row.
template <class Make>
PyRef list_rows(const ColumnRows& rows, Make make) {
  return make_list(std::views::iota(size_t{0}, rows.size()), make);
}

PyRef rows(const QueryResult& result) {
  const size_t width = result.rows.width();
  return list_rows(result.rows, [&](size_t row) {
    PyRef tuple = checked(PyTuple_New(static_cast<Py_ssize_t>(width)));
    for (size_t i = 0; i < width; ++i)
      PyTuple_SET_ITEM(tuple.get(), static_cast<Py_ssize_t>(i),
                       cell_to_python(result.rows.column(i), row).release());
    return tuple;
  });
}

PyRef to_dicts(const QueryResult& result) {
  std::vector<PyRef> keys;
  for (const std::string& column : result.columns) keys.push_back(to_python(column));
  return list_rows(result.rows, [&](size_t row) {
    PyRef dict = checked(PyDict_New());
    for (size_t i = 0; i < keys.size(); ++i)
      check_status(
          PyDict_SetItem(dict.get(), keys[i].get(), cell_to_python(result.rows.column(i), row).get()));
    return dict;
  });
}

size_t count_rows(const QueryResult& result) { return result.rows.size(); }

std::string show(const QueryResult& result) {
  std::vector<std::string> names;
  for (const std::string& column : result.columns) names.push_back(debug_quote(column));
  return fmt::format("QueryResult(columns=[{}], rows={})", fmt::join(names, ", "), result.rows.size());
}

}  // namespace

PyRef sql_value_to_py(const Value& value) {
  switch (value.tag()) {
    case ValueTag::Null:
      return none();
    case ValueTag::Integer:
      return to_python(value.as_integer());
    case ValueTag::Real:
      return to_python(value.as_real());
    case ValueTag::Text:
      return to_python(value.as_text().view());
    case ValueTag::Boolean:
      return to_python(value.as_boolean());
    case ValueTag::Time:
      return time_to_python(value.as_time());
    case ValueTag::Date:
      return date_to_python(value.as_date());
    case ValueTag::Timestamp:
      return timestamp_to_python(value.as_timestamp());
    case ValueTag::Interval:
      return interval_to_python(value.as_interval());
    case ValueTag::Json:
      return json_text_to_python(value.as_text());
    case ValueTag::Jsonb:
      return jsonb_to_python(value.as_bytes());
    case ValueTag::Blob:
    case ValueTag::TsVector:
    case ValueTag::TsQuery:
      return bytes_to_python(value.as_bytes());
    case ValueTag::Array:
      check_stack();
      return make_list(value.as_array(), sql_value_to_py);
    case ValueTag::Vector:
      return to_python(value.as_vector());
  }
  throw InternalError("a value has no type");
}

PyRef execution_result_to_py(ExecutionResult result) {
  if (const auto* changed = std::get_if<RowsAffected>(&result)) return to_python(changed->count);
  if (auto* rows = std::get_if<QueryResult>(&result)) return to_python(std::move(*rows));
  return none();
}

ClassDefinition describe_query_result() {
  return {
      .name = "QueryResult",
      .doc = "Column names + rows from a query.",
      .methods = {define_method<to_dicts>("to_dicts($self)", "Rows as a list of `{column: value}` dicts.")},
      .properties = {define_field<&QueryResult::columns>("columns"),
                     define_property<rows>("rows", "Rows as a list of tuples.")},
      .repr = BoundMethod<show>::repr,
      .length = BoundMethod<count_rows>::length};
}

}  // namespace vorlane
