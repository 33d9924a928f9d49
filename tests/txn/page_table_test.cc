#include "txn/page_table.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <utility>
#include <vector>

namespace vorlane {
namespace {

using Written = std::map<PageId, TxnId>;

Written read_all(const PageTable& table) {
  Written all;
  table.for_each([&](const PagePtr& page) {
    EXPECT_TRUE(all.empty() || all.rbegin()->first < page->page_id());
    EXPECT_EQ(table.find(page->page_id()), &page);
    all[page->page_id()] = page->txn_id();
  });
  EXPECT_EQ(table.size(), all.size());
  return all;
}

TEST(PageTable, IsAMapWhoseCopiesStayAsTheyAre) {
  for (const PageId end : {30u, 2000u, 1u << 20, ~0u}) {
    SCOPED_TRACE(end);
    std::mt19937 random(1);
    PageTable table;
    Written expected;
    std::vector<std::pair<PageTable, Written>> copies(5);
    for (TxnId txn = 1; txn < 5000; ++txn) {
      const PageId id = end - random() % std::min(end, txn < 2500 ? end : 100);
      ASSERT_EQ(table.contains(id), expected.contains(id));
      if (!table.contains(id)) {
        EXPECT_TRUE(table.add(id, Page::make(id, PageType::Leaf, txn)));
        expected[id] = txn;
      } else if (random() % 2 == 0) {
        EXPECT_FALSE(table.add(id, Page::make(id, PageType::Leaf, txn)));
        page_make_mut(table.edit(id)).set_txn_id(txn);
        expected[id] = txn;
      } else {
        EXPECT_EQ(table.take(id)->txn_id(), expected[id]);
        EXPECT_FALSE(table.take(id));
        expected.erase(id);
      }
      if (txn % 100 == 0) copies[random() % copies.size()] = {table, expected};
    }
    copies.emplace_back(table, expected);
    for (const auto& [copy, written] : copies) EXPECT_EQ(read_all(copy), written);
  }
}

}  // namespace
}  // namespace vorlane
