#include "sql/executor/ddl/view.h"

#include "base/ascii.h"
#include "sql/parser/parse.h"
#include "sql/schema/catalog_save.h"
#include "sql/schema/tree_names.h"
#include "sql/value/sql_error.h"

namespace vorlane {

void execute_create_view(WriteTxn& txn, Catalog& catalog, const CreateViewStmt& statement) {
  if (catalog.relation_exists(statement.name)) throw SqlError(SqlError::TableAlreadyExists, statement.name);
  if (const auto existing = catalog.find_view(statement.name); existing != nullptr && !statement.or_replace) {
    if (statement.if_not_exists) return;
    throw SqlError(SqlError::ViewAlreadyExists, existing->name);
  }
  if (parse_sql(statement.sql, TextOrigin::User).as<SelectQuery>() == nullptr)
    throw SqlError(SqlError::Parse, "view body must be a SELECT statement");

  const auto view = std::make_shared<const ViewDef>(ViewDef{
      .name = ascii_lower(statement.name), .sql = statement.sql, .columns = statement.column_aliases});
  save_view_record(txn, *view);
  catalog.change([&](SchemaObjects& objects) { objects.views[view->name] = view; });
}

void execute_drop_view(WriteTxn& txn, Catalog& catalog, const DropViewStmt& statement) {
  const auto view = catalog.find_view(statement.name);
  if (view == nullptr) {
    if (statement.if_exists) return;
    throw SqlError(SqlError::ViewNotFound, statement.name);
  }
  delete_record(txn, kViewTree, view->name);
  catalog.change([&](SchemaObjects& objects) { objects.views.erase(view->name); });
}

}  // namespace vorlane
