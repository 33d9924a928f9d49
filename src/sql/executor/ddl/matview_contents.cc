#include "sql/executor/ddl/matview_contents.h"

#include <fmt/format.h>

#include "base/ascii.h"
#include "sql/executor/ddl/definition_checks.h"
#include "sql/executor/query.h"
#include "sql/executor/select/source_name.h"
#include "sql/executor/write/table_rows.h"
#include "sql/schema/catalog_save.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/statement_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"
#include "sql/value/refuse.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// The query.

void check_matview_determinism(const Expr& expr) {
  switch (expr.kind()) {
    case ExprKind::Function:
      if (is_volatile(expr))
        refuse(fmt::format("non-deterministic function '{}' in matview definition",
                           ascii_lower(expr.as<FunctionExpr>()->call->name)));
      [[fallthrough]];
    case ExprKind::Binary:
    case ExprKind::Unary:
    case ExprKind::Case:
    case ExprKind::Coalesce:
      return for_each_child(expr, check_matview_determinism);
    default:
      return;
  }
}

void check_matview_body(const SelectBody& body) {
  check_stack();
  if (const auto* compound = body.as<CompoundSelect>()) {
    check_matview_body(compound->left);
    return check_matview_body(compound->right);
  }
  const auto* select = body.as<SelectStmt>();
  if (select == nullptr) refuse("matview body must be a SELECT statement");
  const auto check = [](const auto&... clauses) {
    (for_each_child(clauses, check_matview_determinism), ...);
  };
  check(select->columns, select->where_clause, select->group_by, select->having, select->order_by);
}

// The types of its values.

constexpr DataType kNoType = ValueTag::Null;

// What the values of one column have been so far.
struct SeenTypes {
  std::optional<DataType> common;  // nothing while all were NULL
  bool has_integers = false;

  void add(const Value& value) {
    if (value.is_null()) return;
    const DataType type = value.data_type();
    has_integers |= type.tag == ValueTag::Integer;
    if (!common)
      common = type;
    else if (*common != type)
      common = is_number(common->tag) && is_number(type.tag) ? ValueTag::Real : kNoType;
  }
};

SeenTypes find_types(const Column& column, size_t size) {
  SeenTypes seen;
  for (size_t row = 0; row < size; ++row) seen.add(column.at(row));
  return seen;
}

ColumnBuffer as_reals(const Column& numbers, size_t size) {
  ColumnBuffer reals;
  for (size_t row = 0; row < size; ++row) {
    const Value value = numbers.at(row);
    reals.push_back(value.tag() == ValueTag::Integer ? Value::real(static_cast<double>(value.as_integer()))
                                                     : value);
  }
  return reals;
}

void make_real(ColumnRows& rows, ColumnPosition position) {
  std::vector<ColumnBuffer> columns(rows.width());
  for (size_t i = 0; i < columns.size(); ++i) {
    if (i == position)
      columns[i] = as_reals(rows.column(i), rows.size());
    else
      columns[i].append(rows.column(i), rows.size());
  }
  rows = ColumnRows(std::move(columns), rows.size());
}

// Indexes follow where they have the collation of the column.
void set_type(TableSchema& storage, TableColumn& column, DataType type, Collation of_query) {
  if (of_query == Collation::IntervalLength) of_query = Collation::Binary;
  const Collation collation = type.tag == ValueTag::Interval ? Collation::IntervalLength : of_query;
  for (IndexDef& index : storage.indexes)
    for (IndexKey& key : index.keys)
      if (auto* plain = std::get_if<KeyColumn>(&key); plain && plain->position == column.position)
        if (plain->collation == column.collation || type.tag == ValueTag::Interval)
          plain->collation = collation;
  column.data_type = type;
  column.collation = collation;
}

}  // namespace

Relation run_matview_query(const QueryContext& queries, const SelectQuery& query) {
  check_matview_body(query.body);
  if (modifies_data(query)) refuse("a materialized view cannot contain INSERT, UPDATE or DELETE");
  const StoredTextCatalog catalog(queries.catalog);
  return run_query({queries.txn, catalog.get(), queries.context}, query);
}

bool fit_column_types(TableSchema& storage, Relation& result) {
  if (result.rows.empty()) return false;
  if (result.columns.size() != storage.columns.size())
    throw invalid_value("materialized view row width changed");
  bool has_changed = false;
  for (TableColumn& column : storage.columns) {
    const auto [type, has_integers] = find_types(result.rows.column(column.position), result.rows.size());
    if (type == DataType(ValueTag::Real) && has_integers) make_real(result.rows, column.position);
    if (!type || *type == column.data_type) continue;
    set_type(storage, column, *type, result.columns[column.position].collation);
    has_changed = true;
  }
  check_has_type(storage.columns.front());
  for (const IndexDef& index : storage.indexes) check_key_types(storage, index);
  return has_changed;
}

void check_matview_key(const Value& key) {
  if (key.is_null())
    throw SqlError(SqlError::NotNullViolation,
                   "matview primary-key column produced NULL — first column of SELECT must be NOT NULL");
}

void insert_matview_rows(const DdlContext& ddl, const TableSchema& storage, const ColumnRows& rows) {
  TableRows stored(ddl.txn, storage, ddl.context);
  CancelTicker ticker(ddl.context.cancel);
  Row row;
  for (size_t number = 0; number < rows.size(); ++number) {
    ticker.tick();
    rows.read_row(number, row);
    check_matview_key(row.front());
    stored.insert(row);
  }
}

void save_matview(const DdlContext& ddl, const MatviewDef& view, const TableSchema& storage) {
  const auto table = std::make_shared<const TableSchema>(save_table_schema(ddl.txn, storage));
  save_matview_record(ddl.txn, view);
  ddl.catalog.change([&](SchemaObjects& objects) {
    objects.tables[table->name] = table;
    objects.matviews[view.name] = std::make_shared<const MatviewDef>(view);
  });
}

}  // namespace vorlane
