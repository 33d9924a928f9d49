#include "sql/executor/ddl/rename.h"

#include <algorithm>
#include <functional>

#include "base/ascii.h"
#include "sql/executor/ddl/trigger.h"
#include "sql/executor/write/deferred_checks.h"
#include "sql/parser/parse.h"
#include "sql/parser/rename_column.h"
#include "sql/schema/catalog_save.h"
#include "sql/schema/referencing_keys.h"
#include "sql/value/sql_error.h"
#include "vector/stored_segment.h"

namespace vorlane {
namespace {

// Both in lower case.
struct Renaming {
  std::string from;
  std::string to;

  void apply(std::string& name) const {
    if (name == from) name = to;
  }
  void apply(std::vector<std::string>& names) const { std::ranges::replace(names, from, to); }
};

// A column in what names it.

void rename_in_table(TableSchema& table, const Renaming& renaming) {
  const auto rename_in = [&](StoredExpr& stored) {
    stored.sql = rename_column(stored.sql, renaming.from, renaming.to);
    stored.expr = parse_stored_expression(stored.sql);
  };
  for (TableColumn& column : table.columns) {
    renaming.apply(column.name);
    if (column.check) rename_in(*column.check);
    if (column.generated) rename_in(*column.generated);
  }
  for (TableCheckConstraint& check : table.check_constraints) rename_in(check.condition);
  for (IndexDef& index : table.indexes) {
    for (IndexKey& key : index.keys)
      if (auto* computed = std::get_if<StoredExpr>(&key)) rename_in(*computed);
    if (index.predicate) rename_in(*index.predicate);
  }
}

TriggerDef rename_in_trigger(TriggerDef trigger, const Renaming& renaming) {
  for (TriggerEvent& event : trigger.events) renaming.apply(event.columns);
  if (trigger.when_sql) trigger.when_sql = rename_column(*trigger.when_sql, renaming.from, renaming.to);
  trigger.body_sql = rename_trigger_column(trigger.body_sql, renaming.from, renaming.to);
  return trigger;
}

// Storing.

// What takes the place of a table and of its triggers.
struct Renamed {
  TableSchema table;
  std::vector<TriggerDef> triggers = {};
};

// The renamed table, then the others that refer to it, with `follow` applied to each key that does.
std::vector<TableSchema> with_referring_tables(const Catalog& catalog, const std::string& old_name,
                                               TableSchema renamed,
                                               const std::function<void(TableForeignKey&)>& follow) {
  std::vector<TableSchema> tables;
  tables.push_back(std::move(renamed));
  const TableSchema* previous = nullptr;
  for (const ReferencingKey& reference : referencing_foreign_keys(catalog.objects(), old_name))
    if (std::exchange(previous, reference.child) != reference.child && reference.child->name != old_name)
      tables.push_back(*reference.child);
  for (TableSchema& table : tables)
    for (TableForeignKey& key : table.foreign_keys)
      if (key.foreign_table == old_name) follow(key);
  return tables;
}

void store(const DdlContext& ddl, const std::string& old_name, Renamed renamed,
           const std::function<void(TableForeignKey&)>& follow) {
  std::vector<TablePtr> tables;
  delete_record(ddl.txn, kSchemaTree, old_name);
  for (const TableSchema& table :
       with_referring_tables(ddl.catalog, old_name, std::move(renamed.table), follow))
    tables.push_back(std::make_shared<const TableSchema>(save_table_schema(ddl.txn, table)));
  for (const TriggerDef& trigger : renamed.triggers) save_trigger_record(ddl.txn, trigger);

  ddl.catalog.change([&](SchemaObjects& objects) {
    objects.tables.erase(old_name);
    for (const TablePtr& table : tables) objects.tables[table->name] = table;
    for (const TriggerDef& trigger : renamed.triggers) {
      remove_trigger(objects, old_name, trigger.name);
      place_trigger(objects, trigger);
    }
  });
}

// The checks under the old names stay for a rollback to find; they match no constraint any more.
void rename_deferred_checks(WriteTxn& txn, const std::function<void(PendingFkCheck&)>& rename) {
  DeferredChecks* const deferred = txn.companions.find<DeferredChecks>();
  if (deferred == nullptr) return;
  for (size_t i = 0, count = deferred->all().size(); i < count; ++i) {
    PendingFkCheck renamed = deferred->all()[i];
    rename(renamed);
    if (renamed != deferred->all()[i]) deferred->add(std::move(renamed));
  }
}

}  // namespace

bool trigger_names_column(const TriggerDef& trigger, const std::string& column) {
  const TriggerDef renamed = rename_in_trigger(trigger, {column, column + '_'});
  return renamed.events != trigger.events || renamed.when_sql != trigger.when_sql ||
         renamed.body_sql != trigger.body_sql;
}

void rename_table_column(const DdlContext& ddl, const TableSchema& table, const RenameColumn& rename) {
  const Renaming renaming{table.columns[table.resolve_column(rename.old_name)].name,
                          ascii_lower(rename.new_name)};
  if (table.find_column(renaming.to)) throw SqlError(SqlError::DuplicateColumn, rename.new_name);

  Renamed renamed{table};
  rename_in_table(renamed.table, renaming);
  for (const TriggerPtr& trigger : triggers_of_table(ddl.catalog, table))
    renamed.triggers.push_back(rename_in_trigger(*trigger, renaming));
  drop_ann_segment(ddl.txn, table.name);
  store(ddl, table.name, std::move(renamed),
        [&](TableForeignKey& key) { renaming.apply(key.referred_columns); });
  rename_deferred_checks(ddl.txn, [&](PendingFkCheck& check) {
    if (check.child_table == table.name) renaming.apply(check.child_columns);
    if (check.parent_table == table.name) renaming.apply(check.parent_columns);
  });
}

void rename_table(const DdlContext& ddl, const TableSchema& table, const RenameTable& rename) {
  const std::string name = ascii_lower(rename.new_name);
  if (ddl.catalog.relation_exists(name)) throw SqlError(SqlError::TableAlreadyExists, rename.new_name);
  const bool is_temp = is_temp_table(table.name);
  const Renaming renaming{table.name, is_temp ? temp_table_name(ddl.catalog.session(), name) : name};

  drop_ann_segment(ddl.txn, table.name);
  ddl.txn.rename_table(renaming.from, renaming.to);
  for (const IndexDef& index : table.indexes)
    ddl.txn.rename_table(index_tree_name(renaming.from, index.name),
                         index_tree_name(renaming.to, index.name));

  Renamed renamed{table};
  renamed.table.name = renaming.to;
  for (const TriggerPtr& trigger : triggers_of_table(ddl.catalog, table))
    renamed.triggers.emplace_back(*trigger).table = renaming.to;
  store(ddl, table.name, std::move(renamed), [&](TableForeignKey& key) { key.foreign_table = renaming.to; });
  if (is_temp) ddl.catalog.add_temp_name(name, renaming.to);
  rename_deferred_checks(ddl.txn, [&](PendingFkCheck& check) {
    renaming.apply(check.child_table);
    renaming.apply(check.parent_table);
  });
}

}  // namespace vorlane
