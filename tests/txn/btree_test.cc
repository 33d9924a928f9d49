#include "txn/btree.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "base/storage_error.h"
#include "page/branch_node.h"
#include "page/checked_decode.h"
#include "txn/cursor.h"

namespace vorlane {
namespace {

using Model = std::map<std::string, std::string>;

PagePtr refuse_to_load(PageId id) { throw StorageError(StorageError::PageOutOfBounds, id); }

// Reads the pages of one map, as they were when the map was copied.
class Snapshot final : public Txn {
 public:
  explicit Snapshot(PageMap pages) : pages_(std::move(pages)) {}

  std::optional<TreeInfo> find_tree(std::string_view) override { return {}; }
  const Page& page(PageId id) override {
    const auto found = pages_.find(id);
    return found != pages_.end() ? *found->second : *refuse_to_load(id);
  }
  void scan_pages(std::span<const PageId> ids, std::vector<PagePtr>& pages) override {
    for (const PageId id : ids) pages.emplace_back(page(id));
  }
  void read_overflow(OverflowRef chain, std::string& value) override {
    if (budget != nullptr) budget->charge(chain.length);
    value.assign(chain.length, 'x');
  }
  std::unique_ptr<ReadTxn> reader() override { throw InternalError("not needed here"); }
  void check() const override { poll_cancel(cancel.get()); }
  bool is_committed() const noexcept override { return true; }
  void count_visited(uint64_t entries) noexcept override { visited += entries; }

  uint64_t visited = 0;

 private:
  PageMap pages_;
};

Model read_all(Txn& txn, PageId root) {
  Model entries;
  Cursor cursor(txn, root);
  for (bool more = cursor.seek(""); more; more = cursor.next())
    entries.emplace_hint(entries.end(), cursor.key(), cursor.value());
  return entries;
}

// One tree under a write transaction, with what it should contain.
class Store {
 public:
  Store() { tree.root = pages.add(PageType::Leaf).page_id(); }

  void put(const std::string& key, const std::string& value) {
    BTree changes(pages, tree);
    const bool found = changes.find(key);
    ASSERT_EQ(found, model.contains(key));
    if (found) {
      ASSERT_EQ(changes.cell().value, model[key]);
      changes.replace({key, ValueType::Inline, value});
    } else {
      changes.insert({key, ValueType::Inline, value});
    }
    model[key] = value;
  }

  void remove(const std::string& key) {
    BTree changes(pages, tree);
    ASSERT_EQ(changes.find(key), model.contains(key));
    if (model.erase(key) > 0) changes.remove();
  }

  // What was freed can be used again, and every page bears an old id.
  void commit() {
    PageAllocator& allocator = pages.allocator();
    for (const PageId id : allocator.freed()) pages.map().erase(id);
    FreeList recycled = allocator.recycled();
    recycled.push_chunk(allocator.freed());
    pages = WritePages(++last_txn, PageAllocator(recycled, allocator.high_water_mark()), refuse_to_load,
                       std::move(pages.map()));
  }

  // The whole tree is sound, and every page id is in it, freed or free, exactly once.
  void check() {
    std::vector<int> uses(pages.allocator().high_water_mark());
    uint64_t entries = 0;
    check_page(tree.root, 1, {}, {}, uses, entries);
    EXPECT_EQ(entries, tree.entry_count);
    EXPECT_EQ(entries, model.size());
    for (const PageId id : pages.allocator().freed()) ++uses[id];
    FreeList recycled = pages.allocator().recycled();
    while (const auto id = recycled.pop()) ++uses[*id];
    for (PageId id = 0; id < uses.size(); ++id) ASSERT_EQ(uses[id], 1) << "page " << id;
  }

  TxnId last_txn = 1;
  WritePages pages{last_txn, PageAllocator(FreeList(), 0), refuse_to_load};
  TableState tree;
  Model model;

 private:
  using Bound = std::optional<std::string_view>;

  void check_page(PageId id, int depth, Bound from, Bound to, std::vector<int>& uses, uint64_t& entries) {
    const Page& page = pages.page(id);
    const auto fault = find_fault(page);
    ASSERT_FALSE(fault) << fault->message();
    ASSERT_EQ(page.page_id(), id);
    ASSERT_LE(depth, tree.depth);
    ++uses[id];
    const size_t count = page.num_cells();
    if (page.page_type() == PageType::Leaf) {
      ASSERT_TRUE(count > 0 || id == tree.root);
      entries += count;
      if (count == 0) return;
      ASSERT_TRUE(!from || leaf_node::cell_at(page, 0).key >= *from);
      ASSERT_TRUE(!to || leaf_node::cell_at(page, count - 1).key < *to);
      return;
    }
    ASSERT_GT(count, 0);
    for (size_t child = 0; child <= count; ++child) {
      const Bound begin = child == 0 ? from : branch_node::cell_at(page, child - 1).key;
      const Bound end = child == count ? to : branch_node::cell_at(page, child).key;
      check_page(branch_node::child_at(page, child), depth + 1, begin, end, uses, entries);
    }
  }
};

struct Workload {
  const char* name;
  size_t longest_key;
  size_t longest_value;
  unsigned removes;  // of 10 operations
  bool ascending;    // runs of neighbouring keys
};

class BTreeTest : public testing::TestWithParam<Workload> {};

std::string make_key(uint32_t number, size_t longest) {
  std::string key = std::to_string(number);
  key.insert(0, 6 - key.size(), '0');
  if (longest > 6) key.resize(6 + number % (longest - 5), 'k');
  return key;
}

TEST_P(BTreeTest, BehavesAsAMap) {
  const Workload& work = GetParam();
  struct Savepoint {
    WritePages::Mark mark;
    TableState tree;
    Model model;
  };
  std::mt19937 random(7);
  Store store;
  std::vector<Savepoint> savepoints;
  for (int round = 0; round < 150; ++round) {
    const Model before = store.model;
    const PageId root = store.tree.root;
    Snapshot snapshot(store.pages.map());

    const bool shrink = round % 50 >= 35;  // now and then down to an empty tree
    uint32_t number = random() % 20000;
    for (int step = 0; step < 300; ++step) {
      number = work.ascending ? (number + 1) % 20000 : random() % 20000;
      const std::string key = make_key(number, work.longest_key);
      if (random() % 10 < work.removes || shrink) {
        const auto next = store.model.lower_bound(key);
        store.remove(next == store.model.end() || random() % 8 == 0 ? key : std::string(next->first));
      } else {
        store.put(key, std::string(random() % (work.longest_value + 1), static_cast<char>('a' + step % 26)));
      }
    }
    store.check();
    ASSERT_EQ(read_all(snapshot, root), before);
    if (HasFailure()) return;

    switch (random() % 4) {
      case 0:
        savepoints.push_back({store.pages.set_savepoint(++store.last_txn), store.tree, store.model});
        break;
      case 1:
        if (savepoints.empty()) break;
        store.pages.roll_back(savepoints.back().mark, ++store.last_txn);
        store.tree = savepoints.back().tree;
        store.model = savepoints.back().model;
        savepoints.pop_back();
        store.check();
        break;
      case 2:
        store.commit();
        savepoints.clear();
        break;
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Workloads, BTreeTest,
                         testing::Values(Workload{"short", 6, 20, 3, false},
                                         Workload{"long", 2048, 1920, 3, false},
                                         Workload{"mixed", 300, 600, 5, false},
                                         Workload{"ascending", 6, 100, 2, true},
                                         Workload{"ascending_long", 2048, 1920, 4, true}),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(BTree, FillsItsLeavesWithAscendingKeys) {
  Store store;
  for (uint32_t i = 0; i < 100000; ++i) store.put(make_key(i, 6), std::string(100, 'v'));
  store.check();
  EXPECT_EQ(store.tree.depth, 3);
  EXPECT_LT(store.pages.allocator().high_water_mark(), 100000 * 115 / 8096 + 20);
}

TEST(BTree, FindsTheWayInACircle) {
  Store store;
  Page& branch = store.pages.add(PageType::Branch);
  branch_node::insert_separator(branch, 0, store.tree.root, "m", branch.page_id());
  store.tree.root = branch.page_id();
  EXPECT_THROW(BTree(store.pages, store.tree).find("z"), StorageError);
  Snapshot snapshot(store.pages.map());
  EXPECT_THROW(read_all(snapshot, store.tree.root), StorageError);
}

}  // namespace
}  // namespace vorlane
