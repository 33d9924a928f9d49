#include "txn/commit.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <set>

#include "base/storage_error.h"
#include "io/memory_io.h"
#include "page/branch_node.h"
#include "txn/cursor.h"
#include "txn/file_header.h"
#include "txn/merkle.h"
#include "txn/pending_free/chain_page.h"
#include "txn/read_txn.h"
#include "txn/tree_walk.h"

namespace vorlane {
namespace {

using Entries = std::map<std::string, std::string>;

StorageKeys test_keys() {
  StorageKeys keys;
  keys.page_key.fill(1);
  keys.mac_key.fill(2);
  return keys;
}

// What happened to a file: writes, and flushes, which have no bytes.
struct Event {
  uint64_t offset;
  std::string bytes;
};

// A file in memory that remembers how it became what it is, and can fail.
class RecordingIo : public PageIo {
 public:
  struct Record {
    std::string bytes;
    std::vector<Event> events;
    int calls_left = -1;  // until the one that fails; negative when none will
  };

  explicit RecordingIo(Record& record) : record_(record) {}

 private:
  void may_fail() {
    if (record_.calls_left >= 0 && record_.calls_left-- == 0)
      throw StorageError(StorageError::Io, IoError{5, {}});
  }
  void do_read(uint64_t offset, std::span<char> buffer) override {
    ASSERT_LE(offset + buffer.size(), record_.bytes.size());
    std::copy_n(record_.bytes.begin() + offset, buffer.size(), buffer.begin());
  }
  void do_write(uint64_t offset, std::string_view bytes) override {
    may_fail();
    record_.events.push_back({offset, std::string(bytes)});
    apply(record_.bytes, record_.events.back());
  }
  void do_sync() override {
    may_fail();
    record_.events.push_back({});
  }
  uint64_t do_file_size() override { return record_.bytes.size(); }
  void do_set_len(uint64_t length) override {
    may_fail();
    record_.bytes.resize(length);
  }

 public:
  static void apply(std::string& file, const Event& event) {
    file.resize(std::max<size_t>(file.size(), event.offset + event.bytes.size()));
    file.replace(event.offset, event.bytes.size(), event.bytes);
  }

 private:
  Record& record_;
};

// Changes the default tree as a write transaction does.
class Writer {
 public:
  explicit Writer(TxnManager& manager)
      : manager_(manager),
        start_(manager.start_write(manager.lock_writer())),
        pages_(start_.txn_id, start_.allocator,
               [&manager](PageId id) { return manager.pages().fetch_page(id); }) {
    request_.default_tree.root = start_.base.root;
    request_.default_tree.depth = start_.base.depth;
    request_.default_tree.entry_count = start_.base.entry_count;
    request_.catalog_root = start_.base.catalog_root;
  }

  void put(const std::string& key, const std::string& value) {
    BTree tree(pages_, request_.default_tree);
    const LeafCell cell{key, ValueType::Inline, value};
    tree.find(key) ? tree.replace(cell) : tree.insert(cell);
  }

  void remove(const std::string& key) {
    BTree tree(pages_, request_.default_tree);
    if (tree.find(key)) tree.remove();
  }

  uint64_t commit() { return vorlane::commit(manager_, start_, pages_, request_); }

  CommitRequest& request() { return request_; }

 private:
  TxnManager& manager_;
  WriteStart start_;
  WritePages pages_;
  CommitRequest request_;
};

Entries read_entries(ReadTxn& txn) {
  Entries entries;
  Cursor cursor(txn, txn.default_tree().root);
  for (bool more = cursor.seek(""); more; more = cursor.next())
    entries[std::string(cursor.key())] = cursor.value();
  return entries;
}

Entries read_entries(TxnManager& manager) { return read_entries(*manager.begin_read()); }

// Every page is part of the tree, part of the chain of free pages, or listed there, and the hashes are right.
void expect_sound(TxnManager& manager, const CommitSlot& slot) {
  const auto load = [&](PageId id) { return manager.pages().load_page(id); };
  std::vector<int> uses(slot.high_water_mark);
  PageMap pages;
  for (TreeWalk walk(slot.root); !walk.done();) {
    const PageId id = walk.next();
    ++uses.at(id);
    walk.enter(*(pages[id] = load(id)));
  }
  for (PageId id = slot.pending_free_head; id != kNoPage;) {
    ++uses.at(id);
    const PagePtr page = load(id);
    for (size_t i = 0; i < chain_page::entry_count(*page); ++i)
      ++uses.at(chain_page::entry_at(*page, i).page);
    id = page->right_child();
  }
  for (PageId id = 0; id < slot.high_water_mark; ++id) ASSERT_EQ(uses[id], 1) << "page " << id;

  const merkle::StoredHash refuse = [](PageId) -> MerkleHash { throw InternalError("a page is missing"); };
  std::vector<PageId> all;
  for (const auto& [id, page] : pages) all.push_back(id);
  merkle::renew_leaf_hashes(pages, all, refuse);
  const bool keeps_hashes = manager.options().sync_mode != SyncMode::Off || slot.txn_id == 1;
  EXPECT_EQ(slot.merkle_root,
            keeps_hashes ? merkle::renew_tree_hash(pages, slot.root, 0, refuse) : MerkleHash());
}

// The last commit is sound, and so is the one before: who opens the file may have to go back to it.
void expect_sound(TxnManager& manager) {
  for (const CommitSlot& slot : FileHeader::read(manager.io()).slots)
    if (slot.txn_id > 0) expect_sound(manager, slot);
}

std::string random_key(std::mt19937& random, unsigned count) { return std::to_string(random() % count); }

// Some changes, the same to the tree and to what it should hold.
void change(Writer& writer, Entries& entries, std::mt19937& random, int changes, unsigned keys) {
  for (int i = 0; i < changes; ++i) {
    const std::string key = random_key(random, keys);
    if (random() % 3 == 0) {
      writer.remove(key);
      entries.erase(key);
    } else {
      const std::string value(random() % 300, static_cast<char>('a' + random() % 26));
      writer.put(key, value);
      entries[key] = value;
    }
  }
}

constexpr SyncMode kModes[] = {SyncMode::Full, SyncMode::Normal, SyncMode::Off};

TEST(Commit, KeepsEntriesPagesAndHashesInOrder) {
  for (const SyncMode mode : kModes)
    for (const bool secure_delete : {false, true}) {
      const StorageOptions options{.cache_size = 20, .sync_mode = mode, .secure_delete = secure_delete};
      RecordingIo::Record file;
      auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), test_keys(), options, 1, {});
      std::mt19937 random(1);
      Entries entries;
      std::vector<std::pair<std::unique_ptr<ReadTxn>, Entries>> readers;
      for (int round = 0; round < 100; ++round) {
        {
          Writer writer(*manager);
          change(writer, entries, random, random() % 20 == 0 ? 1000 : 4, 1000);
          writer.commit();
        }
        file.events.clear();
        if (random() % 5 == 0) readers.emplace_back(manager->begin_read(), entries);
        if (readers.size() > 3) {
          const auto& [txn, expected] = readers[random() % readers.size()];
          ASSERT_EQ(read_entries(*txn), expected);
          readers.erase(readers.begin());
        }
        if (round % 40 == 39) {
          readers.clear();
          manager = TxnManager::open(std::make_unique<RecordingIo>(file), test_keys(), options);
        }
        ASSERT_EQ(read_entries(*manager), entries);
        expect_sound(*manager);
        if (HasFatalFailure()) return;
      }
    }
}

// A page is wiped by the commit after the one that freed it, and only once, even if the database is opened
// anew.
TEST(Commit, WipesFreePagesOnce) {
  const StorageOptions options{.secure_delete = true};
  const std::string zeros(kSealedPageSize, '\0');
  RecordingIo::Record file;
  auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), test_keys(), options, 1, {});
  const auto count_wiped = [&](int first_key, int last_key) {
    file.events.clear();
    Writer writer(*manager);
    for (int key = first_key; key < last_key; ++key) writer.put(std::to_string(key), std::string(1000, 'x'));
    for (int key = last_key; key < first_key; ++key) writer.remove(std::to_string(key));
    writer.commit();
    return std::count_if(file.events.begin(), file.events.end(),
                         [&](const Event& event) { return event.bytes == zeros; });
  };
  EXPECT_EQ(count_wiped(0, 1000), 0);
  const PageId pages = manager->current_slot().high_water_mark;
  EXPECT_LE(count_wiped(1000, 0), 1);
  EXPECT_GE(count_wiped(0, 1), pages - 3);
  EXPECT_LE(count_wiped(0, 1), 3);
  manager = TxnManager::open(std::make_unique<RecordingIo>(file), test_keys(), options);
  EXPECT_LE(count_wiped(0, 1), 3);
}

TEST(Commit, WritesNothingWhenNothingChanged) {
  RecordingIo::Record file;
  const auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), test_keys(), {}, 1, {});
  file.events.clear();
  EXPECT_EQ(Writer(*manager).commit(), 0);
  EXPECT_TRUE(file.events.empty());

  Writer writer(*manager);
  writer.request().force = true;
  EXPECT_EQ(writer.commit(), 1);
  EXPECT_EQ(manager->current_slot().txn_id, 3);
}

// What a loss of power leaves of writes that were not flushed: some of the pages, some of those in part, and
// a first part of what was written to the header, which is one sector.
std::string after_power_cut(std::string file, std::span<const Event> unflushed, std::mt19937& random) {
  bool header_is_written = true;
  for (Event write : unflushed) {
    if (write.offset < FileHeader::kSize) {
      header_is_written = header_is_written && random() % 3 > 0;
      if (!header_is_written) continue;
    } else {
      if (random() % 2 == 0) continue;
      if (random() % 4 == 0) write.bytes.resize(random() % write.bytes.size());
    }
    RecordingIo::apply(file, write);
  }
  return file;
}

TEST(Commit, SurvivesALossOfPowerAtAnyTime) {
  for (const SyncMode mode : {SyncMode::Full, SyncMode::Normal})
    for (const bool secure_delete : {false, true}) {
      const StorageOptions options{.sync_mode = mode, .secure_delete = secure_delete};
      RecordingIo::Record file;
      const auto manager =
          TxnManager::create(std::make_unique<RecordingIo>(file), test_keys(), options, 1, {});
      std::string flushed = file.bytes;
      file.events.clear();

      std::mt19937 random(1);
      std::vector<Entries> states(1);
      std::vector<size_t> ends = {0};  // the number of events after each commit
      for (int round = 0; round < 12; ++round) {
        Writer writer(*manager);
        states.push_back(states.back());
        change(writer, states.back(), random, 30, 200);
        writer.commit();
        ends.push_back(file.events.size());
      }

      size_t flushed_events = 0;
      for (size_t cut = 0; cut <= file.events.size(); ++cut) {
        if (cut > 0 && file.events[cut - 1].bytes.empty())
          for (; flushed_events < cut; ++flushed_events)
            RecordingIo::apply(flushed, file.events[flushed_events]);
        const size_t begun = std::lower_bound(ends.begin(), ends.end(), cut) - ends.begin();
        const size_t may_be_lost = (ends[begun] == cut ? 0 : 1) + (mode == SyncMode::Normal ? 1 : 0);
        const auto oldest = states.begin() + (begun - std::min(begun, may_be_lost));
        for (int attempt = 0; attempt < 4; ++attempt) {
          SCOPED_TRACE(testing::Message() << "mode " << int(mode) << ", secure delete " << secure_delete
                                          << ", cut at " << cut << " in commit " << begun);
          const std::string left = after_power_cut(
              flushed, std::span(file.events).subspan(flushed_events, cut - flushed_events), random);
          const auto again = TxnManager::open(std::make_unique<MemoryIo>(left), test_keys(), options);
          ASSERT_NE(std::find(oldest, states.begin() + begun + 1, read_entries(*again)),
                    states.begin() + begun + 1);
          expect_sound(*again);

          Writer writer(*again);
          writer.put("after", "all");
          writer.commit();
          expect_sound(*again);
          if (HasFatalFailure()) return;
        }
      }
    }
}

TEST(Commit, FailuresOfTheFileChangeNothing) {
  for (const SyncMode mode : kModes) {
    const StorageOptions options{.sync_mode = mode, .secure_delete = true};
    bool failed = true;
    for (int call = 0; failed; ++call) {
      SCOPED_TRACE(testing::Message() << "mode " << int(mode) << ", call " << call);
      RecordingIo::Record file;
      auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), test_keys(), options, 1, {});
      std::mt19937 random(1);
      Entries entries;
      const auto write = [&] {
        Writer writer(*manager);
        Entries next = entries;
        change(writer, next, random, 100, 200);
        writer.commit();
        entries = next;
      };
      for (int i = 0; i < 4; ++i) write();

      file.calls_left = call;
      failed = false;
      try {
        write();
      } catch (const StorageError& error) {
        EXPECT_EQ(error.kind(), StorageError::Io);
        failed = true;
      }
      file.calls_left = -1;
      EXPECT_EQ(read_entries(*manager), entries);

      // In doubt whether the commit lies in the file, none may follow it.
      try {
        write();
        write();
      } catch (const StorageError& error) {
        EXPECT_EQ(error.kind(), StorageError::ReopenRequired);
        EXPECT_EQ(mode, SyncMode::Full);
      }
      expect_sound(*manager);
      manager = TxnManager::open(std::make_unique<RecordingIo>(file), test_keys(), options);
      EXPECT_EQ(read_entries(*manager), entries);
      expect_sound(*manager);
      if (HasFailure()) return;
    }
  }
}

// Tables are named by their hashes here.
TEST(SlotTables, ListsFirstWhatTheDirectoryLacks) {
  const auto entry = [](uint32_t hash, bool stale = false) {
    return NamedTableEntry{.name_hash = hash, .entry_count = 1, .root = 9, .depth = 1, .stale = stale};
  };
  CommitSlot base;
  base.format = SlotFormat::V1;
  base.named_tables = {entry(1), entry(2, true), entry(3), entry(4, true), entry(5)};

  const auto list = [&](std::vector<TouchedTable> touched, std::vector<uint32_t> gone = {}) {
    std::string text;
    for (const NamedTableEntry& table : list_slot_tables(base, touched, gone))
      text += std::to_string(table.name_hash) + (table.stale ? "! " : " ");
    return text;
  };
  using enum TouchedTable::Change;
  EXPECT_EQ(list({}), "2! 4! 1 3 5 ");
  EXPECT_EQ(list({{entry(2), Recorded}, {entry(3), Unrecorded}, {entry(4), None}, {entry(6), None}}),
            "3! 4! 2 6 1 5 ");
  EXPECT_EQ(list({{entry(7), Recorded}, {entry(8), Recorded}}, {2, 5}), "4! 7 8 1 3 ");
  std::vector<TouchedTable> many;
  for (uint32_t hash = 10; hash < 18; ++hash) many.push_back({entry(hash), Unrecorded});
  EXPECT_EQ(list(many, {4}), "10! 11! 12! 13! 14! 15! 16! 17! 2! ");

  base.format = SlotFormat::Legacy;  // tells nothing about the directory
  EXPECT_EQ(list({{entry(1), None}, {entry(2), Recorded}, {entry(6), None}}), "1! 3! 4! 5! 2 6 ");
}

// A slot that cannot list all it must is refused before anything is written.
TEST(Commit, NeverLosesANamedTable) {
  RecordingIo::Record file;
  const auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), test_keys(), {}, 1, {});
  file.events.clear();
  Writer writer(*manager);
  writer.put("key", "value");
  for (uint32_t hash = 0; hash < 7; ++hash)
    writer.request().tables.push_back({{.name_hash = hash, .depth = 1}, TouchedTable::Unrecorded});
  try {
    writer.commit();
    FAIL();
  } catch (const StorageError& error) {
    EXPECT_EQ(error.kind(), StorageError::LegacySlotWriteOnV1File);
  }
  EXPECT_TRUE(file.events.empty());
}

}  // namespace
}  // namespace vorlane
