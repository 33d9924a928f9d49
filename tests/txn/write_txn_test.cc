#include "txn/write_txn.h"

#include <gtest/gtest.h>

#include <functional>
#include <new>

#include "support/failure.h"
#include "txn/freezable_txn.h"
#include "txn/random_tables.h"
#include "txn/recording_io.h"

namespace vorlane {
namespace {

// The disk fails on the way, or all goes well until then.
void fail_and_roll_back(WriteTxn& txn, RandomChanges& changes, Tables tables, RecordedFile& file) {
  const auto savepoint = txn.set_savepoint();
  file.calls_left = changes.pick(10);
  failure_of([&] {
    changes.make(txn, tables, 30);
    txn.spill_beyond(0);
  });
  file.calls_left = -1;
  txn.roll_back_to(savepoint);
}

TEST(WriteTxn, BehavesAsMapsAndLosesNoPage) {
  for (const SyncMode mode : {SyncMode::Full, SyncMode::Normal, SyncMode::Off})
    for (const auto [secure_delete, most_pages] : kWriteSettings) {
      SCOPED_TRACE(testing::Message() << "mode " << int(mode) << ", secure delete " << secure_delete
                                      << ", pages " << most_pages);
      const StorageOptions options{.cache_size = 20, .sync_mode = mode, .secure_delete = secure_delete};
      RecordedFile file;
      auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, options, 1, {});
      RandomChanges changes(1, most_pages);
      Tables tables;
      std::vector<std::pair<std::unique_ptr<ReadTxn>, Tables>> readers;

      for (int round = 0; round < 300 && !HasFailure(); ++round) {
        SCOPED_TRACE(round);
        auto txn = manager->begin_write();
        Tables changed = tables;
        changes.make(*txn, changed, changes.chance(5) ? 500 : changes.pick(10));
        std::vector<std::pair<std::unique_ptr<ReadTxn>, Tables>> views;
        while (changes.chance(4)) {
          const auto savepoint = txn->set_savepoint();
          views.emplace_back(txn->reader(), changed);
          changes.make(*txn, changed, 100);
          txn->release(savepoint);
          changes.make(*txn, changed, 100);
          if (changes.chance(3)) views.erase(views.begin());
          if (changes.chance(2)) fail_and_roll_back(*txn, changes, changed, file);
        }
        for (const auto& [reader, seen] : views) EXPECT_EQ(read_tables(*reader), seen);
        views.clear();
        if (!changes.chance(10)) {
          commit(std::move(txn));
          tables = changed;
        }
        txn.reset();

        if (changes.chance(4)) readers.emplace_back(manager->begin_read(), tables);
        if (readers.size() > 3) {
          const auto reader = readers.begin() + changes.pick(4);
          EXPECT_EQ(read_tables(*reader->first), reader->second);
          readers.erase(reader);
        }
        if (changes.chance(20)) {
          readers.clear();
          manager = TxnManager::open(std::make_unique<RecordingIo>(file), {}, options);
        }
        file.events.clear();
        EXPECT_EQ(read_tables(*manager->begin_read()), tables);
        expect_no_finding(*manager);
      }
    }
}

// Long keys make the tree deep, and every spill takes its branches too.
TEST(WriteTxn, SpillsToTheSameTreeAndRecoversFromAFullDisk) {
  const auto hash_after = [](size_t most_pages, int failing_call) {
    RecordedFile file;
    const auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, {}, 1, {});
    auto txn = manager->begin_write();
    const auto fill = [&](int count, char letter) {
      for (int i = 0; i < count; ++i) {
        const std::string key = std::string(1500, 'k') + std::to_string(i * 37 % 101);
        txn->insert(txn->default_table(), key, std::string(i * 50, letter));
        txn->spill_beyond(most_pages);
      }
    };
    fill(100, 'a');
    const auto savepoint = txn->set_savepoint();
    file.calls_left = failing_call;
    EXPECT_EQ(failure_of([&] { fill(100, 'b'); }).empty(), failing_call < 0);
    EXPECT_EQ(failure_of([&] { txn->check(); }).empty(), failing_call < 0);
    txn->roll_back_to(savepoint);
    fill(10, 'c');
    commit(std::move(txn));
    expect_no_finding(*manager);
    return manager->current_slot().merkle_root;
  };
  const MerkleHash expected = hash_after(SIZE_MAX, -1);
  for (const size_t most_pages : {0, 9, 30})
    for (const int failing_call : {-1, 0, 1, 2, 5, 11})
      EXPECT_EQ(hash_after(most_pages, failing_call), expected);
}

// The place of a page that a reader needs, and that nobody has changed since it was there.
TEST(WriteTxn, KeepsAPageThatAFullDiskMayHaveDamaged) {
  RecordedFile file;
  const auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, {}, 1, {});
  auto txn = manager->begin_write();
  const auto spill_new_table = [&](const char* name) {
    txn->create_table(name);
    txn->spill_beyond(0);
  };
  txn->insert(txn->default_table(), "a", "1");
  spill_new_table("t");
  auto reader = txn->reader();
  txn->insert(txn->default_table(), "a", "2");
  spill_new_table("u");
  reader.reset();
  spill_new_table("v");

  const auto savepoint = txn->set_savepoint();
  std::string value;
  EXPECT_TRUE(txn->get(txn->default_table(), "a", value));
  file.calls_left = 0;
  EXPECT_NE(failure_of([&] { txn->spill_beyond(0); }), "");
  txn->roll_back_to(savepoint);
  reader = txn->reader();
  txn->spill_beyond(0);
  reader.reset();
  commit(std::move(txn));
  reader = manager->begin_read();
  EXPECT_EQ(read_entries(*reader, reader->default_tree()), Entries({{"a", "2"}}));
}

TEST(WriteTxn, UsesThePagesAgainThatNobodyElseHasSeen) {
  const auto pages_after = [](const std::function<void(WriteTxn&, OpenTable&)>& work,
                              const StorageOptions& options = {}) {
    RecordedFile file;
    const auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, options, 1, {});
    for (const bool is_filled : {false, true}) {
      auto txn = manager->begin_write();
      OpenTable& table = txn->default_table();
      if (is_filled)
        work(*txn, table);
      else
        for (int i = 10000; i < 20000; ++i) txn->insert(table, std::to_string(i), std::string(100, 'x'));
      commit(std::move(txn));
    }
    expect_no_finding(*manager);
    return manager->current_slot().high_water_mark;
  };
  const auto change_rows = [](WriteTxn& txn, OpenTable& table) {
    for (int n = 0; n < 10000; ++n) {
      const int i = 10000 + n * 7919 % 10000;  // in no order, so most come to a page that was spilled
      const auto savepoint = txn.set_savepoint();
      txn.insert(table, std::to_string(i), std::string(i % 1000 == 0 ? 30'000 : 100, 'y'));
      if (i % 3 == 0) txn.roll_back_to(savepoint);
      txn.release(savepoint);
      txn.reader();  // which is gone at once
    }
  };
  const PageId filled = pages_after([](WriteTxn&, OpenTable&) {});
  const PageId changed_once = 2 * filled + 60;
  for (const size_t kept_pages : {SIZE_MAX, size_t{100}})
    EXPECT_LT(pages_after(change_rows, {.kept_pages = kept_pages}), changed_once);
  EXPECT_LT(pages_after([&](WriteTxn& txn, OpenTable& table) {
              change_rows(txn, table);
              const auto outer = txn.set_savepoint();
              change_rows(txn, table);
              txn.release(outer);
              change_rows(txn, table);
            }),
            changed_once + filled);
  EXPECT_LT(pages_after([](WriteTxn& txn, OpenTable& table) {
              for (int i = 10000; i < 19990; ++i) txn.remove(table, std::to_string(i));
            }),
            filled + 10);
}

// A rollback gives up the places in the file of all that came behind the savepoint. Some of them were used
// and free before the reader began.
TEST(WriteTxn, LeavesToReadersWhatItHasSpilled) {
  RecordedFile file;
  const auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, {}, 1, {});
  const auto txn = manager->begin_write();
  OpenTable& table = txn->default_table();
  Entries entries, passing;
  for (int i = 100; i < 400; ++i) entries[std::to_string(i)] = std::string(100, 'x');
  for (int i = 400; i < 700; ++i) passing[std::to_string(i)] = std::string(100, 'x');
  for (const auto& [key, value] : entries) txn->insert(table, key, value);
  for (const auto& [key, value] : passing) txn->insert(table, key, value);
  txn->spill_beyond(0);
  for (const auto& [key, value] : passing) txn->remove(table, key);
  txn->create_table("r");
  const auto reader = txn->reader();
  txn->drop_table("r");
  for (const auto& [key, value] : entries) txn->remove(table, key);
  const auto savepoint = txn->set_savepoint();
  for (const char* name : {"t", "u", "v"}) txn->create_table(name);
  txn->roll_back_to(savepoint);
  EXPECT_EQ(read_entries(*reader, reader->default_tree()), entries);
}

// An earlier reader does not hold what the cursor has read since.
TEST(FreezableTxn, HoldsTheBranchesOfItsCursors) {
  RecordedFile file;
  const auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, {.cache_size = 20}, 1, {});
  Entries entries;
  for (int i = 10000; i < 15000; ++i) entries[std::to_string(i)] = std::string(100, 'x');
  auto txn = manager->begin_write();
  for (const auto& [key, value] : entries) txn->insert(txn->default_table(), key, value);
  commit(std::move(txn));

  txn = manager->begin_write();
  FreezableTxn read(*txn);
  const auto earlier = read.reader();
  Cursor cursor(read, txn->default_table().tree.root);
  bool more = cursor.seek("");
  read.freeze();
  Entries seen;
  for (; more; more = cursor.next()) {
    seen.emplace(cursor.key(), cursor.value());
    txn->insert(txn->default_table(), std::string(cursor.key()) + "a", std::string(100, 'y'));
  }
  EXPECT_EQ(seen, entries);
}

// All versions of the page are sealed for its place, and bear the id of this transaction.
TEST(WriteTxn, NoticesAnEarlierVersionOfASpilledPage) {
  RecordedFile file;
  const auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, {}, 1, {});
  const auto txn = manager->begin_write();
  const auto spill = [&](std::string_view key, std::string_view value) {
    txn->insert(txn->default_table(), key, value);
    txn->spill_beyond(0);
  };
  spill("a", "old");
  const std::string earlier = file.bytes;
  spill("a", "new");
  file.bytes = earlier;
  EXPECT_TRUE(failure_of([&] { spill("b", ""); }).starts_with("I/O error: the database file was changed"));
}

TEST(WriteTxn, WipesWhatItSpilledAndTookBack) {
  RecordedFile file;
  const auto manager =
      TxnManager::create(std::make_unique<RecordingIo>(file), {}, {.secure_delete = true}, 1, {});
  const auto is_blank_from = [&](PageId id) {
    return file.bytes.find_first_not_of('\0', page_offset(id)) == std::string::npos;
  };
  const std::string first_page = file.bytes.substr(page_offset(0), kSealedPageSize);
  const size_t size = file.bytes.size();
  auto txn = manager->begin_write();
  txn->insert(txn->default_table(), "short", "in page 1");
  const auto savepoint = txn->set_savepoint();
  OpenTable& passing = txn->create_table("t");
  txn->insert(txn->default_table(), "long", std::string(2'000'000, 'x'));
  txn->spill_beyond(0);
  txn->insert(passing, "a", "");
  txn->drop_table("t");  // its page has no other use before the rollback
  EXPECT_FALSE(is_blank_from(2));
  EXPECT_GT(file.bytes.size(), size);
  txn->roll_back_to(savepoint);
  EXPECT_TRUE(is_blank_from(2) && !is_blank_from(1));
  EXPECT_EQ(file.bytes.size(), size);
  txn.reset();
  EXPECT_TRUE(is_blank_from(1) && file.bytes.find(first_page) == page_offset(0));
}

class WriteTxnTest : public testing::Test {
 protected:
  WriteTxnTest() {
    commit_with([](WriteTxn& txn) {
      txn.insert(txn.create_table("t"), "a", "old");
      txn.create_table("u");
    });
  }

  void commit_with(const std::function<void(WriteTxn&)>& change) {
    auto txn = manager_->begin_write();
    change(*txn);
    commit(std::move(txn));
  }

  std::string text_of(const std::string& table) {
    const auto txn = manager_->begin_read();
    const auto tree = txn->find_tree(table);
    if (!tree) return "no table";
    std::string text;
    for (const auto& [key, value] : read_entries(*txn, *tree)) text += key + "=" + value + " ";
    return text;
  }

  // Makes a page unreadable to which the first entry of the table leads.
  void damage_first_value(const std::string& table) {
    const auto txn = manager_->begin_read();
    const LeafCell cell = leaf_node::cell_at(txn->page(txn->find_tree(table)->root), 0);
    const PageId page = OverflowRef::decode(cell.value).first_page;
    manager_->pages().forget({&page, 1});
    file_.bytes[page_offset(page) + 1000] ^= 1;
  }

  RecordedFile file_;
  const std::unique_ptr<TxnManager> manager_ =
      TxnManager::create(std::make_unique<RecordingIo>(file_), {}, {}, 1, {});
};

// What is refused before anything has changed does no harm.
TEST_F(WriteTxnTest, StaysUsableAfterARefusal) {
  auto txn = manager_->begin_write();
  OpenTable& table = txn->open_table("t");
  const std::string long_key(2049, 'k');
  const std::pair<std::function<void()>, const char*> cases[] = {
      {[&] { txn->insert(table, long_key, ""); }, "key too large: 2049 bytes (max 2048)"},
      {[&] { txn->insert_if_absent(table, long_key, ""); }, "key too large: 2049 bytes (max 2048)"},
      {[&] { txn->insert(table, "k", {"", 0x40000001}); },
       "value too large: 1073741825 bytes (max 1073741824)"},
      {[&] { txn->create_table(long_key); }, "key too large: 2049 bytes (max 2048)"},
      {[&] { txn->rename_table("t", long_key); }, "key too large: 2049 bytes (max 2048)"},
      {[&] { txn->open_table("missing"); }, "table not found: missing"},
      {[&] { txn->drop_table("missing"); }, "table not found: missing"},
      {[&] { txn->force_rewrite({"t", "missing"}); }, "table not found: missing"},
      {[&] { txn->create_table("t"); }, "table already exists: t"},
      {[&] { txn->rename_table("t", "u"); }, "table already exists: u"},
      {[&] { txn->rename_table("t", "t"); }, "table already exists: t"},
  };
  for (const auto& [operation, message] : cases) EXPECT_EQ(failure_of(operation), message);
  EXPECT_EQ(txn->mutation_count(), 0);

  txn->drop_table("u");
  EXPECT_EQ(failure_of([&] { txn->rename_table("u", "v"); }), "table not found: u");
  txn->insert(table, long_key.substr(1), "new");
  commit(std::move(txn));
  EXPECT_EQ(text_of("t"), "a=old " + long_key.substr(1) + "=new ");
  EXPECT_EQ(text_of("u"), "no table");
}

// Older versions left them in the place of entries.
TEST_F(WriteTxnTest, TakesTombstonesForNothing) {
  {
    WriteStart start = manager_->start_write(manager_->lock_writer());
    WritePages pages(start.txn_id, start.allocator, nullptr);
    TableState tree{.root = pages.add(PageType::Leaf).page_id()};
    BTree entries(pages, tree);
    for (const char* key : {"a", "b", "c", "d"}) {
      entries.find(key);
      entries.insert({key, ValueType::Tombstone, ""});
    }
    tree.entry_count = 0;
    commit(*manager_, start, pages, {.default_tree = tree, .catalog_root = start.base.catalog_root});
  }
  commit_with([](WriteTxn& txn) {
    OpenTable& table = txn.default_table();
    std::string value;
    EXPECT_FALSE(txn.get(table, "a", value));
    EXPECT_FALSE(txn.remove(table, "a"));
    EXPECT_TRUE(txn.insert(table, "b", "1"));
    EXPECT_TRUE(txn.insert_if_absent(table, "c", "2"));
  });
  const auto txn = manager_->begin_read();
  EXPECT_EQ(read_entries(*txn, txn->default_tree()), Entries({{"b", "1"}, {"c", "2"}}));
}

TEST_F(WriteTxnTest, DropsADamagedTableOnlyWhereItCanBeMadeAgain) {
  commit_with([](WriteTxn& txn) { txn.insert(txn.create_table("damaged"), "a", std::string(10000, 'x')); });
  damage_first_value("damaged");
  EXPECT_NE(failure_of([&] { commit_with([](WriteTxn& txn) { txn.drop_table("damaged"); }); }), "");
  EXPECT_EQ(text_of("t"), "a=old ");
  commit_with([](WriteTxn& txn) { txn.drop_damaged_table("damaged"); });
  EXPECT_EQ(text_of("damaged"), "no table");
}

template <char name>
struct Counter : Companion {
  size_t mark() const noexcept override { return count; }
  void roll_back(size_t mark) noexcept override { count = mark; }

  size_t count = 0;
};

TEST_F(WriteTxnTest, IsPoisonedByAFailureUntilItIsRolledBack) {
  commit_with([](WriteTxn& txn) { txn.insert(txn.create_table("damaged"), "a", std::string(10000, 'x')); });
  damage_first_value("damaged");
  const char* const message =
      "write transaction cannot be committed because an earlier mutation failed; roll it back";
  const std::function<void(WriteTxn&)> failures[] = {
      [](WriteTxn& txn) { EXPECT_NE(failure_of([&] { txn.remove(txn.open_table("damaged"), "a"); }), ""); },
      [](WriteTxn& txn) { txn.poison(std::make_exception_ptr(std::bad_alloc())); },
      [](WriteTxn& txn) { txn.poison(std::make_exception_ptr(StorageError(StorageError::Interrupted))); },
  };
  for (const auto& fail : failures) {
    auto txn = manager_->begin_write();
    txn->insert(txn->open_table("t"), "b", "kept");
    txn->companions.get<Counter<'a'>>().count = 1;
    const auto savepoint = txn->set_savepoint();
    txn->insert(txn->open_table("t"), "c", "lost");
    txn->companions.get<Counter<'a'>>().count = 3;
    txn->companions.get<Counter<'b'>>().count = 5;
    fail(*txn);
    EXPECT_EQ(failure_of([&] { txn->open_table("t"); }), message);
    txn->roll_back_to(savepoint);
    EXPECT_EQ(txn->companions.get<Counter<'a'>>().count, 1);
    EXPECT_EQ(txn->companions.get<Counter<'b'>>().count, 0);
    txn->insert(txn->open_table("t"), "d", "kept");
    fail(*txn);
    EXPECT_EQ(failure_of([&] { commit(std::move(txn)); }), message);
  }
  EXPECT_EQ(text_of("t"), "a=old ");
}

}  // namespace
}  // namespace vorlane
