#include "sql/schema/catalog_save.h"

#include "base/ascii.h"
#include "sql/schema/object_records.h"
#include "sql/schema/schema_record.h"

namespace vorlane {
namespace {

void save_record(WriteTxn& txn, const char* tree, std::string_view name, std::string_view record) {
  OpenTable* const found = txn.find_table(tree);
  txn.insert(found != nullptr ? *found : txn.create_table(tree), ascii_lower(name), record);
}

}  // namespace

TableSchema save_table_schema(WriteTxn& txn, const TableSchema& table) {
  const std::string record = encode_table_schema(table);
  TableSchema read_back = decode_table_schema(record);
  save_record(txn, kSchemaTree, table.name, record);
  return read_back;
}

void save_trigger_record(WriteTxn& txn, const TriggerDef& trigger) {
  save_record(txn, kTriggerTree, trigger.name, encode_trigger_record(trigger));
}
void save_view_record(WriteTxn& txn, const ViewDef& view) {
  save_record(txn, kViewTree, view.name, encode_view_record(view));
}
void save_matview_record(WriteTxn& txn, const MatviewDef& view) {
  save_record(txn, kMatviewTree, view.name, encode_matview_record(view));
}

void delete_record(WriteTxn& txn, const char* tree, std::string_view name) {
  if (OpenTable* const found = txn.find_table(tree)) txn.remove(*found, ascii_lower(name));
}

}  // namespace vorlane
