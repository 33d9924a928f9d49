#include "sql/executor/select/from.h"

#include "base/ascii.h"
#include "sql/executor/query.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/json_table.h"
#include "sql/executor/select/table_functions.h"
#include "sql/executor/select/view.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/system_tables.h"
#include "sql/value/refuse.h"

namespace vorlane {
namespace {

// All rows of what a name means.
class NamedLoader {
 public:
  explicit NamedLoader(const QueryContext& queries) : queries_(queries) {}

  Relation operator()(const RelationPtr& entry) const { return *entry; }
  Relation operator()(const ViewPtr& view) const { return expand_view(queries_, *view); }

  Relation operator()(const TablePtr& table) const {
    Relation relation(source_columns(*table));
    const TableRead read(*table, {.order = RowOrder::OfKey}, SuppliedRows::of(queries_.context));
    TableScan(queries_.txn, read, queries_.context).hand_to(append_to(relation.rows));
    return relation;
  }

  Relation operator()(const SystemTable* table) const {
    Relation relation;
    for (const std::string_view column : table->columns)
      relation.columns.push_back({std::string(column), {}});
    return {std::move(relation.columns), table->make_rows(queries_.catalog, queries_.cancel())};
  }

 private:
  const QueryContext& queries_;
};

Relation load_json_table(const QueryContext& queries, const JsonTableSpec& spec) {
  const Value document = evaluate_argument(queries, spec.source);
  return {json_table_columns(spec.columns), json_table_rows(spec, document, queries.cancel())};
}

Relation load_rows(const QueryContext& queries, const FromItem& item) {
  if (item.subquery) return run_query(queries, item.subquery->query);
  if (item.json_table) return load_json_table(queries, *item.json_table);
  if (is_table_function(item.name, item.args)) return call_table_function(queries, item.name, *item.args);
  return std::visit(NamedLoader(queries), find_source(queries, item.name));
}

}  // namespace

SourceRelation load_source(const QueryContext& queries, const FromItem& item) {
  if (item.is_lateral()) refuse("LATERAL is not allowed as the first FROM item");
  return {ascii_lower(item.qualifier()), load_rows(queries, item)};
}

}  // namespace vorlane
