#include "sql/executor/ddl/view.h"

#include "base/ascii.h"
#include "sql/executor/ddl/trigger.h"
#include "sql/parser/parse.h"
#include "sql/schema/catalog_save.h"
#include "sql/schema/tree_names.h"
#include "sql/tree/changed_names.h"
#include "sql/value/refuse.h"
#include "sql/value/sql_error.h"

namespace vorlane {

void execute_create_view(const DdlContext& ddl, const CreateViewStmt& create) {
  if (ddl.catalog.relation_exists(create.name)) throw SqlError(SqlError::TableAlreadyExists, create.name);
  if (const auto existing = ddl.catalog.find_view(create.name); existing != nullptr && !create.or_replace) {
    if (create.if_not_exists) return;
    throw SqlError(SqlError::ViewAlreadyExists, existing->name);
  }
  const Statement body = parse_sql(create.sql, TextOrigin::User);
  if (body.as<SelectQuery>() == nullptr)
    throw SqlError(SqlError::Parse, "view body must be a SELECT statement");
  if (!find_changed_names(body).empty()) refuse("a view cannot contain INSERT, UPDATE or DELETE");

  const auto view = std::make_shared<const ViewDef>(
      ViewDef{.name = ascii_lower(create.name), .sql = create.sql, .columns = create.column_aliases});
  save_view_record(ddl.txn, *view);
  ddl.catalog.change([&](SchemaObjects& objects) { objects.views[view->name] = view; });
}

void execute_drop_view(const DdlContext& ddl, const DropViewStmt& drop) {
  const auto view = ddl.catalog.find_view(drop.name);
  if (view == nullptr) {
    if (drop.if_exists) return;
    throw SqlError(SqlError::ViewNotFound, drop.name);
  }
  delete_record(ddl.txn, kViewTree, view->name);
  const std::vector<TriggerPtr> triggers = triggers_of_view(ddl.catalog, *view);
  for (const TriggerPtr& trigger : triggers) delete_record(ddl.txn, kTriggerTree, trigger->name);
  ddl.catalog.change([&](SchemaObjects& objects) {
    objects.views.erase(view->name);
    for (const TriggerPtr& trigger : triggers) remove_trigger(objects, view->name, trigger->name);
  });
}

}  // namespace vorlane
