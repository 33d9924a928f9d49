#include "sql/executor/select/json_table.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <iterator>
#include <optional>
#include <string_view>

#include "base/cancel.h"
#include "sql/eval/cast.h"
#include "sql/json/convert.h"
#include "sql/json/path_operand.h"
#include "sql/value/number_text.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// --- Selecting the parts of a document.

using Nodes = std::vector<const JsonValue*>;

void append_elements(const JsonValue& array, Nodes& nodes) {
  for (const JsonValue& element : array.array()) nodes.push_back(&element);
}

// Other than in the paths of operators, a key is never a position, and * selects all elements.
void append_step(const JsonValue& node, const PathStep& step, Nodes& nodes) {
  if (const auto* key = std::get_if<Text>(&step)) {
    if (const JsonValue* member = node.find(*key)) nodes.push_back(member);
  } else if (node.kind() != JsonValue::Array) {
    return;
  } else if (const auto* index = std::get_if<int64_t>(&step)) {
    if (const auto position = find_array_position(node.array(), *index))
      nodes.push_back(&node.array()[*position]);
  } else {
    append_elements(node, nodes);
  }
}

Nodes select_nodes(const JsonValue& top, const JsonPath& path, CancelTicker& ticker) {
  Nodes nodes = {&top};
  for (const PathStep& step : path) {
    Nodes next;
    for (const JsonValue* node : nodes) {
      ticker.tick();
      append_step(*node, step, next);
    }
    nodes = std::move(next);
  }
  if (path.empty() || !std::holds_alternative<PathWildcard>(path.back())) return nodes;

  // What a final * selects is opened once more when it is an array itself.
  Nodes opened;
  for (const JsonValue* node : nodes) {
    ticker.tick();
    if (node->kind() == JsonValue::Array)
      append_elements(*node, opened);
    else
      opened.push_back(node);
  }
  return opened;
}

// --- Making values.

template <class T>
T expect(const std::optional<T>& value, const char* otherwise) {
  if (!value) throw invalid_value(otherwise);
  return *value;
}

std::optional<double> read_finite(std::string_view digits) {
  const auto real = read_float<double>(digits);
  return real && std::isfinite(*real) ? real : std::nullopt;
}

Value convert(const JsonValue& node, DataType type, const CancelFlag* cancel) {
  if (node.is_null()) return Value();
  if (type == ValueTag::Json || type == ValueTag::Jsonb) return json_to_value(node, type, cancel);
  if (type == ValueTag::Boolean && node.kind() == JsonValue::Bool) return Value::boolean(node.boolean());
  if (type == ValueTag::Integer && node.kind() == JsonValue::Number)
    return Value::integer(expect(node.integer<int64_t>(), "JSON_TABLE: number not i64"));
  if (type == ValueTag::Real && node.kind() == JsonValue::Number)
    return Value::real(expect(read_finite(node.number()), "JSON_TABLE: number not f64"));
  auto value = coerce_to(json_to_text(node, cancel), type);
  if (!value) throw invalid_value(fmt::format("JSON_TABLE: cannot coerce value to {}", type.to_string()));
  return *std::move(value);
}

// --- Making rows.

struct PlannedColumn;

// The columns of a document, or of a nested group in it.
struct PlannedGroup {
  std::vector<PlannedColumn> columns;
  size_t width = 0;  // of its rows, which have the columns of nested groups, too
};

// A column with its path read.
struct PlannedColumn {
  const JsonTableColumn& definition;
  JsonPath path;
  size_t position;  // in the rows of its group
  PlannedGroup nested;
};

PlannedGroup plan_columns(const std::vector<JsonTableColumn>& definitions) {
  PlannedGroup group;
  for (const JsonTableColumn& definition : definitions) {
    const PlannedColumn& column = group.columns.emplace_back(PlannedColumn{
        definition, parse_simple_json_path(definition.path), group.width, plan_columns(definition.columns)});
    group.width += definition.kind == JsonTableColumn::Nested ? column.nested.width : 1;
  }
  return group;
}

// Makes the rows of one JSON_TABLE.
class RowMaker {
 public:
  explicit RowMaker(const CancelFlag* cancel) : ticker_(cancel) {}

  // The rows of all items below `parent` that the path selects.
  std::vector<Row> make_rows(const JsonValue& parent, const JsonPath& path, const PlannedGroup& group) {
    std::vector<Row> rows;
    int64_t ordinal = 0;
    for (const JsonValue* item : select_nodes(parent, path, ticker_)) {
      std::vector<Row> of_item = make_item_rows(*item, ++ordinal, group);
      std::move(of_item.begin(), of_item.end(), std::back_inserter(rows));
    }
    return rows;
  }

 private:
  struct NestedRows {
    size_t position;
    std::vector<Row> rows;
  };

  std::vector<Row> make_item_rows(const JsonValue& item, int64_t ordinal, const PlannedGroup& group) {
    Row row(group.width);
    std::vector<NestedRows> nested;
    for (const PlannedColumn& column : group.columns) {
      ticker_.tick();
      if (column.definition.kind != JsonTableColumn::Nested) {
        row[column.position] = make_value(item, ordinal, column);
        continue;
      }
      std::vector<Row> rows = make_rows(item, column.path, column.nested);
      if (!rows.empty()) nested.push_back({column.position, std::move(rows)});
    }
    std::vector<Row> rows = {std::move(row)};
    for (const NestedRows& of_group : nested) rows = combine(rows, of_group);
    return rows;
  }

  Value make_value(const JsonValue& item, int64_t ordinal, const PlannedColumn& column) {
    if (column.definition.kind == JsonTableColumn::Ordinality) return Value::integer(ordinal);
    const Nodes nodes = select_nodes(item, column.path, ticker_);
    if (column.definition.exists) return Value::boolean(!nodes.empty());
    return nodes.empty() ? Value() : convert(*nodes.front(), column.definition.type, ticker_.flag());
  }

  // Each row with each row of the group.
  std::vector<Row> combine(const std::vector<Row>& rows, const NestedRows& group) {
    std::vector<Row> combined;
    for (const Row& row : rows)
      for (const Row& nested : group.rows) {
        ticker_.tick();
        Row& both = combined.emplace_back(row);
        std::copy(nested.begin(), nested.end(), both.begin() + static_cast<ptrdiff_t>(group.position));
      }
    return combined;
  }

  CancelTicker ticker_;
};

DataType column_type(const JsonTableColumn& column) {
  if (column.kind == JsonTableColumn::Ordinality) return ValueTag::Integer;
  return column.exists ? ValueTag::Boolean : column.type;
}

}  // namespace

std::vector<SourceColumn> json_table_columns(const std::vector<JsonTableColumn>& definitions) {
  std::vector<SourceColumn> columns;
  for (const JsonTableColumn& definition : definitions) {
    if (definition.kind != JsonTableColumn::Nested) {
      columns.push_back({definition.name, column_type(definition)});
      continue;
    }
    std::vector<SourceColumn> nested = json_table_columns(definition.columns);
    std::move(nested.begin(), nested.end(), std::back_inserter(columns));
  }
  return columns;
}

std::vector<Row> json_table_rows(const JsonTableSpec& spec, const Value& document, const CancelFlag* cancel) {
  poll_cancel(cancel);
  if (document.is_null()) return {};
  const JsonValue top = parse_json_operand(document, cancel);
  return RowMaker(cancel).make_rows(top, parse_simple_json_path(spec.root_path), plan_columns(spec.columns));
}

}  // namespace vorlane
