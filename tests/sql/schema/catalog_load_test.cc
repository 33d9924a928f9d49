#include "sql/schema/catalog_load.h"

#include <gtest/gtest.h>

#include "io/memory_io.h"
#include "sql/schema/catalog_save.h"
#include "support/failure.h"

namespace vorlane {
namespace {

TableSchema table(const char* name) {
  TableSchema schema;
  schema.name = name;
  schema.columns = {{.name = "id", .data_type = ValueTag::Integer}};
  schema.primary_key = {0};
  schema.compute_layout();
  return schema;
}

class CatalogLoad : public testing::Test {
 protected:
  void refresh(Catalog& catalog) { refresh_catalog(catalog, *manager_->begin_read(), attachments_); }

  // What a statement does that makes a table.
  void create_table(Catalog& catalog, const char* name) {
    auto txn = manager_->begin_write();
    refresh_catalog(catalog, *txn, attachments_);
    catalog.insert_table(save_table_schema(*txn, table(name)));
    confirm_catalog(catalog, *txn);
    publish_catalog(catalog, commit(std::move(txn)), attachments_);
  }

  void write(const char* tree, const char* key, std::string_view value) {
    auto txn = manager_->begin_write();
    OpenTable* const found = txn->find_table(tree);
    txn->insert(found != nullptr ? *found : txn->create_table(tree), key, value);
    commit(std::move(txn));
  }

  std::unique_ptr<TxnManager> manager_ =
      TxnManager::create(std::make_unique<MemoryIo>(), {}, StorageOptions(), 1, {});
  Attachments attachments_;
};

TEST_F(CatalogLoad, SharesOneSchemaBetweenSessions) {
  Catalog writer, reader;
  refresh(reader);
  create_table(writer, "a");
  refresh(reader);
  EXPECT_NE(reader.get_table("a"), nullptr);
  EXPECT_EQ(&reader.objects(), &writer.objects());

  const uint64_t generation = reader.generation();
  write("data", "key", "value");
  refresh(reader);
  EXPECT_EQ(reader.generation(), generation);
  EXPECT_EQ(&reader.objects(), &writer.objects());

  // Somebody who knows nothing of the others loads the same.
  Attachments elsewhere;
  Catalog fresh;
  refresh_catalog(fresh, *manager_->begin_read(), elsewhere);
  EXPECT_EQ(fresh.objects().tables.size(), 1);
  EXPECT_NE(&fresh.objects(), &writer.objects());
}

TEST_F(CatalogLoad, SeesWhatItsTransactionHasWritten) {
  Catalog catalog;
  auto txn = manager_->begin_write();
  refresh_catalog(catalog, *txn, attachments_);
  save_table_schema(*txn, table("a"));
  Catalog fresh;
  refresh_catalog(fresh, *txn, attachments_);
  EXPECT_NE(fresh.get_table("a"), nullptr);
  txn.reset();
  refresh(catalog);
  EXPECT_EQ(catalog.get_table("a"), nullptr);
}

TEST_F(CatalogLoad, KeepsTheOldSchemaWhenARecordIsBroken) {
  Catalog catalog;
  create_table(catalog, "a");
  write(kSchemaTree, "b", "\x0E");
  EXPECT_EQ(failure_of([&] { refresh(catalog); }), "invalid value: truncated schema metadata");
  EXPECT_NE(catalog.get_table("a"), nullptr);
  EXPECT_EQ(failure_of([&] { refresh(catalog); }), "invalid value: truncated schema metadata");
}

TEST_F(CatalogLoad, OrdersTriggersByName) {
  auto txn = manager_->begin_write();
  for (const char* name : {"t9", "T10", "t1"}) save_trigger_record(*txn, {.name = name, .table = "A"});
  commit(std::move(txn));
  Catalog catalog;
  refresh(catalog);
  std::string names;
  for (const auto& trigger : catalog.objects().triggers.at("a")) names += trigger->name + " ";
  EXPECT_EQ(names, "T10 t1 t9 ");
}

TEST_F(CatalogLoad, NotesVolatileDefinitions) {
  const struct {
    const char* generated;
    const char* key;
    const char* predicate;
    const char* reason;
  } cases[] = {
      {"id + 1", "id + 1", "id > 0", nullptr},
      {"NOW()", "id", "id > 0", "generated column \"t.id\" calls volatile function NOW()"},
      {"id", "random()", "id > 0",
       "expression key of index \"i\" on table \"t\" calls volatile function RANDOM()"},
      {"id", "id", "id > random()",
       "predicate of partial index \"i\" on table \"t\" calls volatile function RANDOM()"},
  };
  for (const auto& [generated, key, predicate, reason] : cases) {
    TableSchema schema = table("t");
    schema.columns[0].generated_kind = GeneratedKind::Stored;
    schema.columns[0].generated = StoredExpr{{}, generated};
    schema.indexes.push_back(
        {.name = "i", .keys = {StoredExpr{{}, key}}, .predicate = StoredExpr{{}, predicate}});
    auto txn = manager_->begin_write();
    save_table_schema(*txn, schema);
    EXPECT_EQ(load_schema_objects(*txn)->recovery_reason.value_or(""), reason == nullptr ? "" : reason);
  }
}

}  // namespace
}  // namespace vorlane
