#include <gtest/gtest.h>

#include "io/memory_io.h"
#include "support/failure.h"
#include "txn/commit/file_header.h"
#include "txn/random_tables.h"
#include "txn/recording_io.h"
#include "txn/whole_file/backup.h"
#include "txn/whole_file/compact.h"

namespace vorlane {
namespace {

using Copy = void (*)(TxnManager& manager, PageIo& copy);

std::string copy_bytes(TxnManager& manager, Copy copy) {
  MemoryIo file;
  copy(manager, file);
  std::string bytes(file.file_size(), '\0');
  file.read_at(0, bytes);
  return bytes;
}

std::unique_ptr<TxnManager> open_bytes(std::string bytes) {
  return TxnManager::open(std::make_unique<MemoryIo>(std::move(bytes)), {}, {});
}

std::unique_ptr<TxnManager> open_copy(TxnManager& manager, Copy copy) {
  return open_bytes(copy_bytes(manager, copy));
}

PageId page_count(TxnManager& manager) { return manager.current_slot().high_water_mark; }

TEST(Copy, HoldsWhatTheDatabaseHolds) {
  for (const SyncMode mode : {SyncMode::Full, SyncMode::Off}) {
    const auto manager = TxnManager::create(std::make_unique<MemoryIo>(), {}, {.sync_mode = mode}, 1, {});
    RandomChanges changes(1);
    Tables tables;
    for (int round = 0; round < 40 && !HasFailure(); ++round) {
      auto txn = manager->begin_write();
      changes.make(*txn, tables, changes.chance(5) ? 1000 : changes.pick(5));
      txn->insert(txn->default_table(), std::to_string(round), std::string(3000, 'd'));
      commit(std::move(txn));

      for (const Copy copy : {backup_to, compact_to}) {
        const auto again = open_copy(*manager, copy);
        const auto reader = again->begin_read();
        EXPECT_EQ(read_tables(*reader), tables);
        EXPECT_EQ(read_entries(*reader, reader->default_tree()).size(), round + 1);
        expect_no_finding(*again);

        // It is a database of its own.
        Tables changed = tables;
        txn = again->begin_write();
        changes.make(*txn, changed, 20);
        commit(std::move(txn));
        EXPECT_EQ(read_tables(*again->begin_read()), changed);
        expect_no_finding(*again);
      }
    }

    const auto compact = open_copy(*manager, compact_to);
    EXPECT_LT(page_count(*compact), page_count(*manager));
    EXPECT_EQ(page_count(*open_copy(*compact, compact_to)), page_count(*compact));
    EXPECT_EQ(compact->io().file_size(), page_offset(page_count(*compact)));
    if (mode == SyncMode::Full) {
      EXPECT_EQ(compact->current_slot().merkle_root, manager->current_slot().merkle_root);
    }
  }
}

TEST(Copy, IsAWholeOneOrNone) {
  const auto manager = TxnManager::create(std::make_unique<MemoryIo>(), {}, {}, 1, {});
  Tables tables;
  auto txn = manager->begin_write();
  RandomChanges(1).make(*txn, tables, 2000);
  for (const Copy copy : {backup_to, compact_to})
    EXPECT_EQ(failure_of([&] { copy_bytes(*manager, copy); }), "a write transaction is already active");
  commit(std::move(txn));

  for (const Copy copy : {backup_to, compact_to}) {
    bool failed = true;
    for (int call = 0; failed; ++call) {
      RecordedFile file{.calls_left = call};
      RecordingIo io(file);
      failed = !failure_of([&] { copy(*manager, io); }).empty();
      try {
        EXPECT_EQ(read_tables(*open_bytes(file.bytes)->begin_read()), tables);
      } catch (const StorageError&) {
        EXPECT_TRUE(failed);
      }
    }
  }

  const PageId page = manager->current_slot().catalog_root;
  manager->io().write_at(page_offset(page) + 100, "damage");
  for (const Copy copy : {backup_to, compact_to})
    EXPECT_EQ(failure_of([&] { copy_bytes(*manager, copy); }),
              "page page:" + std::to_string(page) + " failed MAC verification: data has been tampered with");
}

// Somebody copies an earlier version of the file over it, whose pages have good seals, too.
TEST(Copy, IsNoneOfAnotherFile) {
  RecordedFile file;
  const auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, {}, 1, {});
  std::vector<std::string> versions;
  for (int i = 0; i < 8; ++i) {
    versions.push_back(file.bytes);
    auto txn = manager->begin_write();
    txn->insert(txn->default_table(), "key", std::to_string(i));
    commit(std::move(txn));
  }
  for (const std::string& version : versions) {
    file.bytes = version;
    for (const Copy copy : {backup_to, compact_to})
      EXPECT_NE(failure_of([&] { copy_bytes(*manager, copy); }), "");
  }
}

// The directory of this database is gone, but the commit slot still lists its table.
TEST(Copy, KeepsATableWithoutAName) {
  std::string file;
  {
    const auto manager = TxnManager::create(std::make_unique<MemoryIo>(), {}, {}, 1, {});
    auto txn = manager->begin_write();
    txn->insert(txn->create_table("t"), "key", "value");
    commit(std::move(txn));
    file = copy_bytes(*manager, backup_to);
  }
  FileHeader header = FileHeader::decode(file);
  header.slots[0].catalog_root = kNoPage;
  header.slots[0].named_tables.at(0).stale = true;
  header.slots[0].seal({});
  file.replace(0, FileHeader::kSize, header.encode());
  const auto manager = open_bytes(file);
  for (const Copy copy : {backup_to, compact_to}) {
    const auto again = open_copy(*manager, copy);
    const auto txn = again->begin_read();
    const NamedTableEntry table = txn->slot().named_tables.at(0);
    EXPECT_EQ(read_entries(*txn, {table.root, table.depth, table.entry_count, 0}),
              (Entries{{"key", "value"}}));
    EXPECT_TRUE(table.stale);  // or later commits could leave it out
    EXPECT_TRUE(integrity_check(*again).findings.empty());
  }
}

}  // namespace
}  // namespace vorlane
