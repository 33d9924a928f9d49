#include "sql/schema/object_tables.h"

#include <map>
#include <tuple>

#include "base/cancel.h"
#include "base/sort.h"

namespace vorlane {
namespace {

// A trigger, with the name that this session has for its table.
struct ListedTrigger {
  std::string_view table;
  const TriggerDef* definition;
};

// In the order of their tables, then in that in which they fire. Of the TEMP tables only the session's own
// count.
std::vector<ListedTrigger> list_triggers(const Catalog& catalog, const CancelFlag* cancel) {
  std::vector<ListedTrigger> listed;
  const auto add = [&](std::string_view table, std::string_view stored_name) {
    for (const TriggerPtr& trigger : catalog.get_triggers(stored_name))
      listed.push_back({table, trigger.get()});
  };
  for (const auto& [table, triggers] : catalog.objects().triggers)
    if (!is_temp_table(table)) add(table, table);
  for (const auto& [table, stored_name] : catalog.temp_names()) add(table, stored_name);
  stable_sort(
      listed, [](const ListedTrigger& a, const ListedTrigger& b) { return a.table < b.table; }, cancel);
  return listed;
}

// --- information_schema.triggers

constexpr std::string_view kTriggerColumns[] = {"trigger_catalog",
                                                "trigger_schema",
                                                "trigger_name",
                                                "event_manipulation",
                                                "event_object_catalog",
                                                "event_object_schema",
                                                "event_object_table",
                                                "action_order",
                                                "action_condition",
                                                "action_statement",
                                                "action_orientation",
                                                "action_timing",
                                                "action_reference_old_table",
                                                "action_reference_new_table",
                                                "action_reference_old_row",
                                                "action_reference_new_row",
                                                "created"};

// By the numbers of their enums.
constexpr std::string_view kEventNames[] = {"INSERT", "UPDATE", "DELETE"};
constexpr std::string_view kTimingNames[] = {"BEFORE", "AFTER", "INSTEAD OF"};
constexpr std::string_view kGranularityNames[] = {"ROW", "STATEMENT"};

Row make_event_row(std::string_view table, const TriggerDef& trigger, TriggerEvent::Kind event,
                   int64_t order) {
  const TransitionTables tables = trigger.referencing.value_or(TransitionTables());
  return {Value::text(kCatalogName),
          Value::text(kSchemaName),
          Value::text(trigger.name),
          Value::text(kEventNames[event]),
          Value::text(kCatalogName),
          Value::text(kSchemaName),
          Value::text(table),
          Value::integer(order),
          text_or_null(trigger.when_sql),
          Value::text(trigger.body_sql),
          Value::text(kGranularityNames[static_cast<size_t>(trigger.granularity)]),
          Value::text(kTimingNames[static_cast<size_t>(trigger.timing)]),
          text_or_null(tables.old_table_alias),
          text_or_null(tables.new_table_alias),
          Value(),
          Value(),
          Value::timestamp(static_cast<int64_t>(trigger.created))};
}

std::vector<Row> make_triggers(const Catalog& catalog, const CancelFlag* cancel) {
  std::vector<Row> rows;
  std::map<std::tuple<std::string_view, TriggerEvent::Kind, TriggerTiming, TriggerGranularity>, int64_t>
      counts;
  CancelTicker ticker(cancel);
  for (const auto& [table, trigger] : list_triggers(catalog, cancel))
    for (const TriggerEvent& event : trigger->events) {
      ticker.tick();
      const int64_t order = ++counts[{table, event.kind, trigger->timing, trigger->granularity}];
      rows.push_back(make_event_row(table, *trigger, event.kind, order));
    }
  return rows;
}

// --- vorlane_triggers_status

constexpr std::string_view kStatusColumns[] = {"trigger_name", "table_name", "enabled"};

std::vector<Row> make_status(const Catalog& catalog, const CancelFlag* cancel) {
  std::vector<Row> rows;
  for (const auto& [table, trigger] : list_triggers(catalog, cancel))
    rows.push_back({Value::text(trigger->name), Value::text(table), Value::boolean(trigger->enabled)});
  return rows;
}

// --- pg_matviews

constexpr std::string_view kMatviewColumns[] = {"schemaname", "matviewname", "matviewowner", "tablespace",
                                                "hasindexes", "ispopulated", "definition"};

std::vector<Row> make_matviews(const Catalog& catalog, const CancelFlag* cancel) {
  std::vector<const MatviewDef*> views;
  for (const auto& [name, view] : catalog.objects().matviews) views.push_back(view.get());
  stable_sort(views, [](const MatviewDef* a, const MatviewDef* b) { return a->name < b->name; }, cancel);

  std::vector<Row> rows;
  for (const MatviewDef* view : views) {
    const TablePtr table = catalog.get_table(view->storage_table);
    rows.push_back({Value::text(kSchemaName), Value::text(view->name), Value::text(kCatalogName), Value(),
                    Value::boolean(table != nullptr && !table->indexes.empty()),
                    Value::boolean(view->populated), Value::text(view->definition)});
  }
  return rows;
}

constexpr SystemTable kTables[] = {
    {"information_schema.triggers", kTriggerColumns, make_triggers},
    {"vorlane_triggers_status", kStatusColumns, make_status},
    {"pg_matviews", kMatviewColumns, make_matviews},
};

}  // namespace

std::span<const SystemTable> object_tables() noexcept { return kTables; }

}  // namespace vorlane
