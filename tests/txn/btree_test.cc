#include "txn/tree/btree.h"

#include <gtest/gtest.h>

#include <random>

#include "txn/tree_store.h"

namespace vorlane {
namespace {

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
    MapTxn snapshot(store.all_pages());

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

    const size_t one = savepoints.empty() ? 0 : random() % savepoints.size();
    switch (random() % 5) {
      case 0:
        savepoints.push_back({store.pages.set_savepoint(++store.last_txn), store.tree, store.model});
        break;
      case 1:
        if (savepoints.empty()) break;
        savepoints.resize(one + 1);
        store.pages.roll_back(savepoints.back().mark, ++store.last_txn);
        store.tree = savepoints.back().tree;
        store.model = savepoints.back().model;
        store.check();
        break;
      case 2:
        if (savepoints.empty()) break;
        store.pages.release(savepoints[one].mark);
        savepoints.resize(one);
        store.check();
        if (savepoints.empty()) store.expect_nothing_kept();
        break;
      case 3:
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

TEST(BTree, GrowsWithFullLeavesAndShrinksToOne) {
  Store store;
  for (uint32_t i = 0; i < 100000; ++i) store.put(make_key(i, 6), std::string(100, 'v'));
  store.check();
  EXPECT_EQ(store.tree.depth, 3);
  EXPECT_LT(store.pages.allocator().high_water_mark(), 100000 * 115 / 8096 + 20);
  for (uint32_t i = 100000; i-- > 0;) store.remove(make_key(i, 6));
  store.check();
  EXPECT_EQ(store.tree.depth, 1);
}

TEST(WritePages, KeepPageZeroFromChains) {
  WritePages pages(1, PageAllocator(FreeList({0, 8}), 9), refuse_to_load);
  EXPECT_EQ(pages.add(PageType::Overflow).page_id(), 8);
  EXPECT_EQ(pages.add(PageType::Leaf).page_id(), 0);
}

TEST(BTree, NoticesACircle) {
  Store store;
  Page& branch = store.pages.add(PageType::Branch);
  branch_node::insert_separator(branch, 0, store.tree.root, "m", branch.page_id());
  store.tree.root = branch.page_id();
  EXPECT_THROW(BTree(store.pages, store.tree).find("z"), StorageError);
  MapTxn snapshot(store.all_pages());
  EXPECT_THROW(read_all(snapshot, store.tree.root), StorageError);
}

}  // namespace
}  // namespace vorlane
