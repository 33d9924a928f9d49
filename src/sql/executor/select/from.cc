#include "sql/executor/select/from.h"

#include "sql/executor/select/block_streams.h"
#include "sql/executor/select/json_table.h"
#include "sql/executor/select/open_for_reader.h"
#include "sql/executor/select/table_functions.h"
#include "sql/executor/select/view.h"
#include "sql/planner/join_plan.h"
#include "sql/schema/system_tables.h"
#include "sql/value/refuse.h"

namespace vorlane {
namespace {

// The rows of each thing that a name can mean.

StreamPtr open_named(const QueryContext&, const RelationPtr& entry, const SelectStmt&) {
  return open_shared_rows(entry);
}

StreamPtr open_named(const QueryContext& queries, const ViewPtr& view, const SelectStmt& reader) {
  return open_view(queries, *view, reader);
}

StreamPtr open_named(const QueryContext& queries, const TablePtr& table, const SelectStmt&) {
  static const SelectStmt all_rows{.columns = {SelectColumn()}};
  return select_over_table(queries, all_rows, *table);
}

StreamPtr open_named(const QueryContext& queries, const SystemTable* table, const SelectStmt&) {
  std::vector<SourceColumn> columns;
  for (const std::string_view column : table->columns) columns.push_back({std::string(column), {}});
  return open_made_rows({std::move(columns), table->make_rows(queries.catalog, queries.cancel())});
}

Relation load_json_table(const QueryContext& queries, const JsonTableSpec& spec) {
  const Value document = evaluate_argument(queries, spec.source);
  return {json_table_columns(spec.columns), json_table_rows(spec, document, queries.cancel())};
}

}  // namespace

StreamPtr open_source(const QueryContext& queries, const SelectStmt& block, size_t number) {
  const FromItem& item = from_item(block, number);
  if (item.is_lateral()) refuse("LATERAL is not allowed as the first FROM item");
  if (item.subquery) return open_for_reader(queries, item.subquery->query, {}, block);
  if (item.json_table) return open_made_rows(load_json_table(queries, *item.json_table));
  if (is_table_function(item.name, item.args))
    return open_made_rows(call_table_function(queries, item.name, *item.args));
  const auto open = [&](const auto& meaning) { return open_named(queries, meaning, block); };
  return std::visit(open, find_source(queries, item.name));
}

}  // namespace vorlane
