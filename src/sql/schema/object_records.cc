#include "sql/schema/object_records.h"

#include "sql/schema/record_bytes.h"

namespace vorlane {
namespace {

constexpr uint8_t kVersion = 1;

RecordReader open_record(std::string_view record, const char* wrong_version) {
  if (record.empty() || record.front() != kVersion) refuse_bytes(wrong_version);
  return RecordReader(record.substr(1));
}

// The events of a trigger have numbers of their own in its record.
enum EventCode : uint8_t { kInsert, kDelete, kUpdate };

void put_event(RecordWriter& out, const TriggerEvent& event) {
  switch (event.kind) {
    case TriggerEvent::Insert:
      return out.put_code(kInsert);
    case TriggerEvent::Delete:
      return out.put_code(kDelete);
    case TriggerEvent::Update:
      out.put_code(kUpdate);
      return out.put_names(event.columns);
  }
}
TriggerEvent take_event(RecordReader& in) {
  switch (in.take_code<EventCode>(3, "invalid trigger event tag")) {
    case kInsert:
      return {TriggerEvent::Insert, {}};
    case kDelete:
      return {TriggerEvent::Delete, {}};
    default:
      return {TriggerEvent::Update, in.take_names()};
  }
}

}  // namespace

std::string encode_view_record(const ViewDef& view) {
  RecordWriter out;
  out.put_code(kVersion);
  out.put_short_text(view.name);
  out.put_long_text(view.sql);
  out.put_names(view.columns);
  return out.finish();
}
ViewDef decode_view_record(std::string_view record) {
  RecordReader in = open_record(record, "invalid view definition version");
  ViewDef view;
  view.name = in.take_short_text();
  view.sql = in.take_long_text();
  view.columns = in.take_names();
  return view;
}

std::string encode_trigger_record(const TriggerDef& trigger) {
  RecordWriter out;
  out.put_code(kVersion);
  out.put_short_text(trigger.name);
  out.put_code(trigger.timing);
  out.put_list(trigger.events, put_event);
  out.put_short_text(trigger.table);
  out.put_code(trigger.granularity);
  out.put_code(trigger.referencing.has_value());
  if (trigger.referencing) {
    out.put_optional_text(trigger.referencing->new_table_alias);
    out.put_optional_text(trigger.referencing->old_table_alias);
  }
  out.put_code(trigger.when_sql.has_value());
  if (trigger.when_sql) out.put_long_text(*trigger.when_sql);
  out.put_long_text(trigger.body_sql);
  out.put_code(trigger.enabled);
  out.put<uint64_t>(trigger.created);
  return out.finish();
}
TriggerDef decode_trigger_record(std::string_view record) {
  RecordReader in = open_record(record, "invalid trigger definition version");
  TriggerDef trigger;
  trigger.name = in.take_short_text();
  trigger.timing = in.take_code<TriggerTiming>(3, "invalid trigger timing tag");
  trigger.events = in.take_list(take_event);
  trigger.table = in.take_short_text();
  trigger.granularity = in.take_code<TriggerGranularity>(2, "invalid trigger granularity tag");
  if (in.take_flag()) {
    trigger.referencing.emplace();
    trigger.referencing->new_table_alias = in.take_optional_text();
    trigger.referencing->old_table_alias = in.take_optional_text();
  }
  if (in.take_flag()) trigger.when_sql = in.take_long_text();
  trigger.body_sql = in.take_long_text();
  trigger.enabled = in.take_flag();
  trigger.created = in.take<uint64_t>();
  return trigger;
}

std::string encode_matview_record(const MatviewDef& view) {
  RecordWriter out;
  out.put_code(kVersion);
  out.put_short_text(view.name);
  out.put_long_text(view.definition);
  out.put_short_text(view.storage_table);
  out.put_code(view.populated);
  out.put<uint64_t>(view.created);
  return out.finish();
}
MatviewDef decode_matview_record(std::string_view record) {
  RecordReader in = open_record(record, "invalid matview definition version");
  MatviewDef view;
  view.name = in.take_short_text();
  view.definition = in.take_long_text();
  view.storage_table = in.take_short_text();
  view.populated = in.take_flag();
  view.created = in.take<uint64_t>();
  return view;
}

}  // namespace vorlane
