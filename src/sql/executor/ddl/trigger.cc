#include "sql/executor/ddl/trigger.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "sql/executor/write/view_changes.h"
#include "sql/parser/parse.h"
#include "sql/schema/catalog_save.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/debug_text.h"
#include "sql/tree/expr_traits.h"
#include "sql/value/refuse.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

[[noreturn]] void refuse_missing(std::string_view name) {
  refuse(fmt::format("trigger '{}' not found", name));
}

// The stored name of a table or a view. Nothing when there is neither.
std::optional<std::string> find_owner(const Catalog& catalog, std::string_view name) {
  if (const TablePtr table = catalog.find_table(name)) return table->name;
  if (const auto view = catalog.find_view(name)) return view->name;
  return std::nullopt;
}

std::string find_owner(const Catalog& catalog, const CreateTriggerStmt& create) {
  if (create.timing == TriggerTiming::InsteadOf) {
    if (const auto view = catalog.find_view(create.target)) return view->name;
    refuse("INSTEAD OF triggers can only be created on views");
  }
  if (auto owner = find_owner(catalog, create.target)) return *std::move(owner);
  throw SqlError(SqlError::TableNotFound, create.target);
}

void check_action(const CreateTriggerStmt& create) {
  // What counts is the text, which is read again when the trigger fires.
  if (create.when && expr_has_subquery(parse_stored_expression(create.when->sql)))
    refuse("subqueries are not supported in trigger WHEN conditions");
  for (const Statement& statement : create.body)
    if (!statement.as<InsertStmt>() && !statement.as<UpdateStmt>() && !statement.as<DeleteStmt>() &&
        !statement.as<SelectQuery>())
      refuse(fmt::format("trigger body may only contain INSERT/UPDATE/DELETE/SELECT, got: {}",
                         debug_text(statement)));
}

// UPDATE OF a column that is not there would never fire.
void check_event_columns(const DdlContext& ddl, const CreateTriggerStmt& create, const std::string& owner) {
  std::vector<std::string> names;
  for (const TriggerEvent& event : create.events) std::ranges::copy(event.columns, std::back_inserter(names));
  if (names.empty()) return;
  const TablePtr table = create.timing == TriggerTiming::InsteadOf ? nullptr : ddl.catalog.get_table(owner);
  const ColumnScope scope =
      table != nullptr
          ? table_scope(*table)
          : scope_of(find_view_columns({ddl.txn, ddl.catalog, ddl.context}, *ddl.catalog.find_view(owner)));
  for (const std::string& name : names) scope.resolve(name);
}

// There is one record for a name, so the TEMP tables of other sessions count here.
bool is_name_taken(const SchemaObjects& objects, std::string_view name) {
  for (const auto& [table, triggers] : objects.triggers)
    for (const TriggerPtr& trigger : triggers)
      if (equals_ignore_case(trigger->name, name)) return true;
  return false;
}

void save_triggers(const DdlContext& ddl, const std::vector<TriggerDef>& triggers) {
  for (const TriggerDef& trigger : triggers) save_trigger_record(ddl.txn, trigger);
  ddl.catalog.change([&](SchemaObjects& objects) {
    for (const TriggerDef& trigger : triggers) place_trigger(objects, trigger);
  });
}

}  // namespace

std::vector<TriggerPtr> triggers_of_table(const Catalog& catalog, const TableSchema& table) {
  std::vector<TriggerPtr> triggers;
  for (const TriggerPtr& trigger : catalog.get_triggers(table.name))
    if (trigger->timing != TriggerTiming::InsteadOf) triggers.push_back(trigger);
  return triggers;
}

std::vector<TriggerPtr> triggers_of_view(const Catalog& catalog, const ViewDef& view) {
  const bool hides_table = catalog.get_table(view.name) != nullptr;
  std::vector<TriggerPtr> triggers;
  for (const TriggerPtr& trigger : catalog.get_triggers(view.name))
    if (!hides_table || trigger->timing == TriggerTiming::InsteadOf) triggers.push_back(trigger);
  return triggers;
}

void place_trigger(SchemaObjects& objects, const TriggerDef& trigger) {
  std::vector<TriggerPtr>& list = objects.triggers[ascii_lower(trigger.table)];
  auto place = std::ranges::lower_bound(list, trigger.name, {}, &TriggerDef::name);
  if (place != list.end() && (*place)->name == trigger.name) place = list.erase(place);
  list.insert(place, std::make_shared<const TriggerDef>(trigger));
}

void remove_trigger(SchemaObjects& objects, const std::string& owner, std::string_view name) {
  std::erase_if(objects.triggers[owner], [&](const TriggerPtr& trigger) { return trigger->name == name; });
  if (objects.triggers[owner].empty()) objects.triggers.erase(owner);
}

void execute_create_trigger(const DdlContext& ddl, const CreateTriggerStmt& create) {
  std::string owner = find_owner(ddl.catalog, create);
  check_action(create);
  check_event_columns(ddl, create, owner);
  if (is_name_taken(ddl.catalog.objects(), create.name)) {
    if (create.if_not_exists) return;
    refuse(fmt::format("trigger '{}' already exists", create.name));
  }
  const TriggerDef trigger = {.name = ascii_lower(create.name),
                              .table = std::move(owner),
                              .timing = create.timing,
                              .events = create.events,
                              .granularity = create.granularity,
                              .referencing = create.referencing,
                              .when_sql = create.when ? std::optional(create.when->sql) : std::nullopt,
                              .body_sql = create.body_sql,
                              .created = static_cast<uint64_t>(ddl.context.clock)};
  save_triggers(ddl, {trigger});
}

void execute_drop_trigger(const DdlContext& ddl, const DropTriggerStmt& drop) {
  const TriggerPtr trigger = ddl.catalog.find_trigger(drop.name);
  if (trigger == nullptr) {
    if (drop.if_exists) return;
    refuse_missing(drop.name);
  }
  delete_record(ddl.txn, kTriggerTree, trigger->name);
  ddl.catalog.change(
      [&](SchemaObjects& objects) { remove_trigger(objects, ascii_lower(trigger->table), trigger->name); });
}

void switch_triggers(const DdlContext& ddl, std::string_view table, const SwitchTrigger& change) {
  std::vector<TriggerDef> switched;
  if (change.name) {
    const TriggerPtr trigger = ddl.catalog.find_trigger(*change.name);
    if (trigger == nullptr) refuse_missing(*change.name);
    switched.push_back(*trigger);
  } else if (const auto owner = find_owner(ddl.catalog, table)) {
    for (const TriggerPtr& trigger : ddl.catalog.get_triggers(*owner)) switched.push_back(*trigger);
  }
  for (TriggerDef& trigger : switched) trigger.enabled = change.enable;
  if (!switched.empty()) save_triggers(ddl, switched);
}

}  // namespace vorlane
