#pragma once

#include <string_view>
#include <vector>

#include "sql/executor/ddl/ddl_context.h"
#include "sql/tree/statement.h"

namespace vorlane {

void execute_create_trigger(const DdlContext& ddl, const CreateTriggerStmt& create);
void execute_drop_trigger(const DdlContext& ddl, const DropTriggerStmt& drop);

// ENABLE and DISABLE of ALTER TABLE. A trigger that it names may belong to any table.
void switch_triggers(const DdlContext& ddl, std::string_view table, const SwitchTrigger& change);

// A table that was renamed to the name of a view shares one list with it, of which only the INSTEAD OF
// triggers are the view's.
std::vector<TriggerPtr> triggers_of_table(const Catalog& catalog, const TableSchema& table);
std::vector<TriggerPtr> triggers_of_view(const Catalog& catalog, const ViewDef& view);

// For a change of the catalog. A trigger takes its place among those of its table, or that of the one with
// its name.
void place_trigger(SchemaObjects& objects, const TriggerDef& trigger);
void remove_trigger(SchemaObjects& objects, const std::string& owner, std::string_view name);

}  // namespace vorlane
