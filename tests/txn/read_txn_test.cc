#include "txn/read_txn.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <thread>
#include <unordered_map>

#include "base/storage_error.h"
#include "io/memory_io.h"
#include "page/overflow.h"
#include "txn/manager.h"
#include "txn/tree/cursor.h"
#include "txn/tree/find_leaf.h"
#include "txn/tree/overflow_chain.h"
#include "txn/turn.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

std::string message_of(const std::function<void()>& operation) {
  try {
    operation();
    return "no error";
  } catch (const StorageError& error) {
    return error.what();
  }
}

std::string get(Txn& txn, std::string_view table, std::string_view key) {
  const auto tree = txn.find_tree(table);
  std::string value;
  if (!tree) return "no table";
  return txn.get(*tree, key, value) ? value : "no entry";
}

std::string number_key(int number) { return std::to_string(100000 + number); }

class ReadTxnTest : public testing::Test {
 protected:
  static constexpr int kRows = 20000;

  void fill(const std::string& table) {
    auto writer = manager_->begin_write();
    OpenTable& rows = writer->create_table(table);
    for (int i = 0; i < kRows; ++i) writer->insert(rows, number_key(i), "value of " + std::to_string(i));
    commit(std::move(writer));
  }

  void put(const std::string& table, const std::string& key, const std::string& value) {
    auto writer = manager_->begin_write();
    OpenTable* const known = writer->find_table(table);
    writer->insert(known ? *known : writer->create_table(table), key, value);
    commit(std::move(writer));
  }

  void flip_byte_of_page(PageId id) {
    char byte;
    manager_->io().read_at(page_offset(id) + 1000, {&byte, 1});
    byte ^= 1;
    manager_->io().write_at(page_offset(id) + 1000, {&byte, 1});
  }

  const std::unique_ptr<TxnManager> manager_ =
      TxnManager::create(std::make_unique<MemoryIo>(), {}, {}, 1, {});
};

TEST_F(ReadTxnTest, SeesItsStateForAsLongAsItLives) {
  put("t", "a", "old");
  auto first = manager_->begin_read();
  auto second = first->reader();
  put("t", "a", "new");
  put("t", "b", "more");
  EXPECT_EQ(get(*first, "t", "a"), "old");
  EXPECT_EQ(get(*second, "t", "b"), "no entry");
  EXPECT_EQ(first->find_tree("t")->entries, 1);
  EXPECT_EQ(get(*manager_->begin_read(), "t", "a"), "new");

  const TxnId pinned = first->slot().txn_id;
  EXPECT_EQ(manager_->lock_writer().oldest_reader(), pinned);
  first.reset();
  EXPECT_EQ(manager_->lock_writer().oldest_reader(), pinned);
  second.reset();
  EXPECT_EQ(manager_->lock_writer().oldest_reader(), std::nullopt);
}

// What one transaction leaves serves the next one only on the same state.
TEST_F(ReadTxnTest, TakesOverWhatTheLastOneKnew) {
  fill("t");
  const auto txn = manager_->begin_read();
  EXPECT_EQ(get(*txn, "t", number_key(7)), "value of 7");
  ReadMemory memory = txn->take_memory();
  EXPECT_EQ(memory.branches.size(), 1);

  const auto next = manager_->begin_read(std::move(memory));
  flip_byte_of_page(next->find_tree("t")->root);  // which it has no need to read
  EXPECT_EQ(get(*next, "t", number_key(8)), "value of 8");
  memory = next->take_memory();

  put("u", "a", "new");
  EXPECT_EQ(get(*manager_->begin_read(std::move(memory)), "u", "a"), "new");
}

TEST_F(ReadTxnTest, ScansThroughASmallCache) {
  fill("t");
  const auto txn = manager_->begin_read();
  for (int round = 0; round < 2; ++round) {
    const VisitScope visits(*txn);
    const auto worker = txn->reader();
    int row = 0;
    {
      Cursor cursor(*worker, worker->find_tree("t")->root);
      for (bool more = cursor.seek(""); more; more = cursor.next(), ++row)
        ASSERT_EQ(cursor.value(), "value of " + std::to_string(row));
    }
    EXPECT_EQ(row, kRows);
    EXPECT_EQ(visits.count(), kRows);
  }
  txn->limits.cancel = std::make_shared<CancelFlag>();
  EXPECT_EQ(get(*txn, "t", number_key(1)), "value of 1");
  txn->limits.cancel->trip();
  EXPECT_EQ(message_of([&] { get(*txn, "t", number_key(1)); }), "the operation was cancelled");
}

TEST_F(ReadTxnTest, ReadsNoMoreThanItsTurnAllows) {
  fill("t");
  const auto txn = manager_->begin_read();
  const auto read_all = [](Txn& reader) {
    return [&reader] {
      Cursor cursor(reader, reader.find_tree("t")->root);
      for (bool more = cursor.seek(""); more;) more = cursor.next();
    };
  };
  std::unique_ptr<ReadTxn> other;
  {
    Turn outer(*txn, 3 * kRows);
    Turn inner(*txn, kRows / 2);
    other = txn->reader();
    EXPECT_FALSE(inner.take(read_all(*other)));
    EXPECT_TRUE(inner.take(read_all(*txn)));  // it may last now, but counts all the same
    EXPECT_FALSE(outer.take([&] {
      Turn another(*txn, kRows / 2);
      EXPECT_FALSE(another.take(read_all(*txn)));
      another.take(read_all(*txn));
      another.take(read_all(*txn));
      ADD_FAILURE() << "the outer turn has ended";
    }));
  }
  read_all (*other)();
  read_all (*txn)();
}

TEST_F(ReadTxnTest, ReportsPagesThatAreNotItsOwn) {
  put("t", "a", "value");
  const auto old = manager_->begin_read();
  put("t", "a", "newer");
  const PageId newer_root = manager_->begin_read()->find_tree("t")->root;
  const PageId high_water_mark = old->slot().high_water_mark;
  EXPECT_EQ(message_of([&] { old->page(high_water_mark); }),
            "page page:" + std::to_string(high_water_mark) + " is out of bounds (beyond high water mark)");

  // A page of a later commit under a number that the snapshot has, as a forger with the keys could leave it.
  PagePtr page = manager_->pages().fetch_page(newer_root);
  Page& changed = page_make_mut(page);
  changed.set_page_id(0);
  manager_->pages().keep({&page, 1});
  EXPECT_EQ(message_of([&] { old->page(0); }), "database file is corrupted");

  const PageId root = old->find_tree("t")->root;
  manager_->pages().forget({&root, 1});
  flip_byte_of_page(root);
  const auto again = old->reader();
  for (int i = 0; i < 2; ++i)
    EXPECT_EQ(message_of([&] { again->page(root); }),
              "page page:" + std::to_string(root) + " failed MAC verification: data has been tampered with");
}

// Old files have tables that a commit slot cannot tell apart.
TEST_F(ReadTxnTest, RefusesTablesThatItCouldMistake) {
  std::unordered_map<uint32_t, std::string> hashes;
  std::string twin, other;
  for (int i = 0; other.empty(); ++i) {
    const std::string name = "table " + std::to_string(i);
    const auto [first, is_new] = hashes.emplace(named_table_hash(name), name);
    if (!is_new) twin = first->second, other = name;
  }
  const auto message = [](const std::string& name, const std::string& existing) {
    return fmt::format("table name {} collides with existing table {} in commit-slot hash 0x{:08x}", name,
                       existing, named_table_hash(name));
  };
  put(twin, "a", "old");
  put("t", "a", "old");
  EXPECT_EQ(message_of([&] { put(other, "a", "new"); }), message(other, twin));
  EXPECT_EQ(message_of([&] { manager_->begin_write()->rename_table("t", other); }), message(other, twin));

  WriteStart start = manager_->start_write(manager_->lock_writer());
  WritePages pages(start.txn_id, start.allocator,
                   [&](PageId id) { return manager_->pages().fetch_page(id); });
  TableState directory{.root = start.base.catalog_root};
  BTree records(pages, directory);
  records.find(twin);
  const std::string record(records.cell().value);
  records.find(other);
  records.insert({other, ValueType::Inline, record});
  commit(*manager_, start, pages, {.default_tree = {start.base.root}, .catalog_root = directory.root});
  std::string file(manager_->io().file_size(), '\0');
  manager_->io().read_at(0, file);
  const auto again = TxnManager::open(std::make_unique<MemoryIo>(std::move(file)), {}, {});
  const auto txn = again->begin_read();
  EXPECT_EQ(message_of([&] { txn->find_tree(twin); }), message(twin, other));
  EXPECT_EQ(message_of([&] { txn->find_tree(other); }), message(other, twin));
  EXPECT_EQ(get(*txn, "t", "a"), "old");
}

TEST_F(ReadTxnTest, ReadsWhatAWriterHasNotCommitted) {
  for (const char* table : {"changed", "dropped", "same"}) put(table, "a", "old");
  const auto writer = manager_->begin_write();
  OpenTable& changed = writer->open_table("changed");
  writer->insert(changed, "a", "new");
  writer->insert(writer->create_table("created"), "a", std::string(20000, 'x'));
  writer->drop_table("dropped");
  const auto uncommitted = writer->reader();
  writer->insert(changed, "a", "too late");

  const auto committed = manager_->begin_read();
  for (const char* table : {"changed", "dropped", "same"}) EXPECT_EQ(get(*committed, table, "a"), "old");
  EXPECT_EQ(get(*committed, "created", "a"), "no table");

  // An older value that began on the same page has left its excerpt.
  const LeafCell created = *find_cell(*uncommitted, uncommitted->open_tree("created").root, "a");
  PageId first_pages[] = {OverflowRef::decode(created.value).first_page};
  committed->keep_excerpt(first_pages[0], "old");
  std::string excerpts;
  std::vector<size_t> ends;
  uncommitted->copy_excerpts(first_pages, excerpts, ends);
  EXPECT_EQ(excerpts, "");

  EXPECT_FALSE(uncommitted->is_committed());
  for (const auto& txn : {uncommitted->reader(), uncommitted->reader()}) {
    EXPECT_EQ(get(*txn, "changed", "a"), "new");
    EXPECT_EQ(get(*txn, "created", "a"), std::string(20000, 'x'));
    EXPECT_EQ(get(*txn, "dropped", "a"), "no table");
    EXPECT_EQ(get(*txn, "same", "a"), "old");
    EXPECT_EQ(txn->table_names(), std::vector<std::string>({"changed", "created", "same"}));
  }
}

TEST_F(ReadTxnTest, ChargesLongValues) {
  const std::string value(50000, 'v');
  put("t", "a", value);
  const auto txn = manager_->begin_read();
  txn->limits.budget = std::make_shared<ReadBudget>(60000, 55000);
  EXPECT_EQ(get(*txn, "t", "a"), value);
  EXPECT_EQ(message_of([&] { get(*txn, "t", "a"); }),
            "read materialization budget exceeded: value is 50000 bytes, per-value limit is 55000 bytes, "
            "10000 bytes remain");
}

// Each call goes on where the one before has ended, and the value is charged once.
TEST_F(ReadTxnTest, ReadsAsMuchOfALongValueAsIsEnough) {
  std::string value;
  for (int i = 0; value.size() < 50000; ++i) value += std::to_string(i);
  put("t", "a", value);
  const auto txn = manager_->begin_read();
  txn->limits.budget = std::make_shared<ReadBudget>(value.size(), value.size());
  const LeafCell cell = *find_cell(*txn, txn->open_tree("t").root, "a");
  std::string read;
  for (const size_t enough : {size_t{1}, size_t{1}, overflow::kCapacity + 1, value.size() + 1}) {
    txn->extend_overflow(OverflowRef::decode(cell.value), read,
                         [&](std::string_view beginning) { return beginning.size() >= enough; });
    EXPECT_EQ(read, value.substr(0, read.size()));
    EXPECT_GE(read.size(), std::min(enough, value.size()));
    EXPECT_LT(read.size(), enough + overflow::kCapacity);
  }
}

// Chains of three pages, with something wrong in each.
TEST(OverflowChain, TellsWhatIsWrong) {
  constexpr size_t kFull = overflow::kCapacity;
  const std::string value = std::string(kFull, 'a') + std::string(kFull, 'b') + "c";
  const auto length = static_cast<uint32_t>(value.size());
  PageMap pages;
  const auto reset = [&] {
    for (PageId id = 1; id <= 3; ++id) {
      PagePtr page = Page::make(id, PageType::Overflow, 1);
      overflow::set_payload(page_make_mut(page), std::string_view(value).substr((id - 1) * kFull, kFull));
      page_make_mut(page).set_right_child(id == 3 ? 0 : id + 1);
      pages[id] = page;
    }
    OverflowDigest digest(length);
    digest.add(value);
    page_make_mut(pages[1]).set_merkle_hash(digest.finish());
  };
  const auto read = [&](OverflowRef chain, MerkleScheme scheme, const IsEnough& is_enough = nullptr) {
    std::string result;
    read_overflow_chain(chain, scheme, [&](PageId id) { return pages.at(id); }, {}, result, is_enough);
    EXPECT_EQ(result, value);
  };

  const struct {
    const char* message;
    std::function<void()> change;
    OverflowRef chain;
  } cases[] = {
      {"no error", [] {}, {1, length}},
      {"declared length 1073741825 exceeds maximum 1073741824", [] {}, {1, 0x40000001}},
      {"overflow reference has an invalid first page or length", [] {}, {0, length}},
      {"overflow chain beginning at page:1 contains a cycle",
       [&] { page_make_mut(pages[2]).set_right_child(1); },
       {1, length}},
      {"overflow chain beginning at page:1 has too many pages", [] {}, {1, static_cast<uint32_t>(2 * kFull)}},
      {"overflow chain beginning at page:1 stores 16185 bytes, expected 16186", [] {}, {1, length + 1}},
      {"overflow page page:2 declares 8093 bytes",
       [&] { store_le<uint32_t>(page_make_mut(pages[2]).body().data() + PageHeader::kSize, kFull + 1); },
       {1, length}},
      {"overflow head page:1 payload digest does not match its contents",
       [&] { page_make_mut(pages[2]).body()[200] ^= 1; },
       {1, length}},
      {"overflow head page:1 is missing its logical payload digest",
       [&] { page_make_mut(pages[1]).set_merkle_hash({}); },
       {1, length}},
  };
  for (const auto& [message, change, chain] : cases) {
    reset();
    change();
    const std::string expected =
        message == std::string("no error") ? message : std::string("corrupted overflow chain: ") + message;
    EXPECT_EQ(message_of([&] { read(chain, MerkleScheme::Blake3); }), expected);
    const auto has_all = [&](std::string_view beginning) { return beginning.size() >= chain.length; };
    EXPECT_EQ(message_of([&] { read(chain, MerkleScheme::Blake3, has_all); }), expected);
  }
  read({1, length}, MerkleScheme::None);  // where no digest was ever kept, none is missed

  // A page that comes from the disk anew may be another than the one that was tested.
  reset();
  read({1, length}, MerkleScheme::Blake3);
  read({1, length}, MerkleScheme::Blake3);
  for (PageId id = 1; id <= 3; ++id) {
    const PagePtr tested = std::exchange(pages[id], pages[id]->copy());
    page_make_mut(pages[id]).body()[68] ^= 1;
    EXPECT_NE(message_of([&] { read({1, length}, MerkleScheme::Blake3); }), "no error");
    pages[id] = tested;
  }
}

// Readers never see a state that is half replaced, nor one that is older than the last they saw.
TEST(Snapshots, AreWholeWhileTheyArePinned) {
  const auto state = [](uint64_t number) {
    Snapshot snapshot{{}, number, nullptr};
    snapshot.slot.txn_id = number;
    snapshot.slot.entry_count = ~number;
    return snapshot;
  };
  Snapshots snapshots(state(1));
  std::atomic<bool> stop = false;
  std::vector<std::thread> readers;
  for (int i = 0; i < 4; ++i)
    readers.emplace_back([&] {
      for (uint64_t last = 1; !stop;) {
        const Snapshots::Pin pin = snapshots.pin();
        const Snapshots::Pin copy = pin;
        ASSERT_GE(copy->generation, last);
        last = copy->generation;
        ASSERT_EQ(copy->slot.txn_id, last);
        ASSERT_EQ(copy->slot.entry_count, ~last);
      }
    });
  for (uint64_t number = 2; number < 50000; ++number) {
    ASSERT_LT(snapshots.oldest_pinned().value_or(0), number);
    snapshots.reserve();
    snapshots.publish(state(number));
  }
  stop = true;
  for (std::thread& reader : readers) reader.join();
  EXPECT_EQ(snapshots.oldest_pinned(), std::nullopt);
}

}  // namespace
}  // namespace vorlane
