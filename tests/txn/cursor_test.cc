#include "txn/tree/cursor.h"

#include <gtest/gtest.h>

#include <random>

#include "txn/tree_store.h"

namespace vorlane {
namespace {

TEST(Cursor, GoesFromAnyKeyInBothDirections) {
  std::mt19937 random(1);
  Store store;
  for (int i = 0; i < 5000; ++i)
    store.put(std::to_string(random() % 100000), std::string(random() % 300, 'v'));
  MapTxn txn(store.all_pages());
  Cursor cursor(txn, store.tree.root);
  for (int round = 0; round < 2000; ++round) {
    const std::string from = std::to_string(random() % 100000);
    auto expected = store.model.lower_bound(from);
    bool more = cursor.seek(from);
    for (int steps = random() % 200; steps > 0 && more; --steps, ++expected, more = cursor.next()) {
      ASSERT_EQ(cursor.key(), expected->first);
      ASSERT_EQ(cursor.value(), expected->second);
    }
    ASSERT_EQ(more, expected != store.model.end());

    const bool from_end = round % 100 == 0;
    auto before = std::make_reverse_iterator(from_end ? store.model.end() : store.model.lower_bound(from));
    more = from_end ? cursor.seek_last() : cursor.seek_before(from);
    for (int steps = random() % 200; steps > 0 && more; --steps, ++before, more = cursor.previous())
      ASSERT_EQ(cursor.key(), before->first);
    ASSERT_EQ(more, before != store.model.rend());
    if (more && before != store.model.rbegin()) {
      ASSERT_TRUE(cursor.next());
      ASSERT_EQ(cursor.key(), before.base()->first);
    }
  }
  EXPECT_FALSE(cursor.seek("a"));
  EXPECT_FALSE(cursor.next());
  EXPECT_FALSE(cursor.previous());
}

TEST(Cursor, PassesOverTombstonesAndReadsChains) {
  Store store;
  BTree tree(store.pages, store.tree);
  const std::array<char, OverflowRef::kSize> chain = OverflowRef{5, 3000}.encode();
  const LeafCell cells[] = {{"a", ValueType::Tombstone, "gone"},
                            {"b", ValueType::Overflow, {chain.data(), chain.size()}},
                            {"c", ValueType::Inline, "short"},
                            {"d", ValueType::Tombstone, ""}};
  for (const LeafCell& cell : cells) {
    ASSERT_FALSE(tree.find(cell.key));
    tree.insert(cell);
  }

  MapTxn txn(store.all_pages());
  txn.limits.budget = std::make_shared<ReadBudget>(4000, 3000);
  const VisitScope visits(txn);
  const Model expected = {{"b", std::string(3000, 'x')}, {"c", "short"}};
  for (int round = 0; round < 3; ++round)  // a second chain fits only if the first was given back
    EXPECT_EQ(read_all(txn, store.tree.root), expected);
  EXPECT_EQ(visits.count(), 3 * std::size(cells));

  const TreeInfo info{store.tree.root, store.tree.depth, store.tree.entry_count, 1};
  std::string value;
  for (const auto& [key, found] : {std::pair{"a", false}, {"b", true}, {"c", true}, {"e", false}}) {
    value.clear();
    EXPECT_EQ(txn.get(info, key, value), found);
    EXPECT_EQ(value, found ? expected.at(key) : "");
  }

  txn.limits.budget = std::make_shared<ReadBudget>(4000, 4);
  EXPECT_THROW(txn.get(info, "c", value), StorageError);
  EXPECT_THROW(read_all(txn, store.tree.root), StorageError);
  const auto cancel = std::make_shared<CancelFlag>();
  txn.limits.cancel = cancel;
  cancel->trip();
  EXPECT_THROW(read_all(txn, store.tree.root), StorageError);
}

}  // namespace
}  // namespace vorlane
