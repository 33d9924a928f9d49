#include "sql/executor/select/from.h"

#include "base/ascii.h"
#include "sql/executor/join/join.h"
#include "sql/executor/query.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/view.h"
#include "sql/parser/restrict.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/table_columns.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

[[noreturn]] void refuse(const char* what) { throw SqlError(SqlError::Unsupported, what); }

Relation load_table(const QueryContext& context, const std::string& name) {
  const TablePtr table = context.catalog.find_table(name);
  if (table == nullptr) throw SqlError(SqlError::TableNotFound, name);
  Relation relation{source_columns(*table), {}};
  scan_table(context.txn, *table, {}, context.statement,
             [&](std::string_view, Row& row) { relation.rows.push_back(std::move(row)); });
  return relation;
}

Relation load_named(const QueryContext& context, const std::string& name) {
  if (const auto known = context.ctes.find(ascii_lower(name))) return *known;
  if (const auto view = context.catalog.find_view(name)) return expand_view(context, *view);
  return load_table(context, name);
}

SourceRelation load_item(const QueryContext& context, const std::string& name,
                         const std::optional<std::string>& alias, const DerivedTable* derived) {
  if (derived != nullptr) {
    const std::string qualifier = ascii_lower(derived->alias);
    return {qualifier, qualifier, run_query(context, derived->query)};
  }
  const std::string lower_name = ascii_lower(name);
  return {alias ? ascii_lower(*alias) : lower_name, lower_name, load_named(context, name)};
}

// Puts the qualifier in front of the columns' names.
Relation qualified(SourceRelation source) {
  for (SourceColumn& column : source.relation.columns)
    column.name = source.qualifier + "." + ascii_lower(column.name);
  return std::move(source.relation);
}

Relation load_joined(const QueryContext& context, const JoinClause& join) {
  if (join.table.args) refuse("table functions");
  if (join.subquery && join.subquery->lateral) refuse("LATERAL");
  const DerivedTable* derived = join.subquery ? &*join.subquery : nullptr;
  return qualified(load_item(context, join.table.name, join.table.alias, derived));
}

}  // namespace

SourceRelation load_source(const QueryContext& context, const SelectStmt& select) {
  const DerivedTable* derived = select.from_subquery ? &*select.from_subquery : nullptr;
  if (derived != nullptr && derived->lateral) refuse("LATERAL is not allowed as the first FROM item");
  return load_item(context, select.from, select.from_alias, derived);
}

Relation join_sources(const QueryContext& context, const SelectStmt& select) {
  Relation joined = qualified(load_source(context, select));
  for (const JoinClause& join : select.joins) {
    if (join.on_clause && expr_has_subquery(*join.on_clause)) refuse("subqueries in a JOIN condition");
    joined = join_relations(std::move(joined), load_joined(context, join), join.join_type, join.on_clause,
                            context.statement);
  }
  return joined;
}

}  // namespace vorlane
